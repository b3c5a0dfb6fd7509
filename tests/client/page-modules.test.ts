import { beforeEach, expect, test } from 'vitest'
import { installEmojiCatalog } from '../../site/page/modules/emoji-catalog.ts'
import { installIdentityDisplay } from '../../site/page/modules/identity-display.ts'
import { installNativeBack } from '../../site/page/modules/native-back.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { displayName } from '../../src/core/names.ts'
import { $, chatAsks, pageGlobal } from '../../src/core/page.ts'
import { sampleState, startPage } from './fixtures.ts'

beforeEach(() => startPage())

test('members read the name that belongs to an account now', () => {
  installIdentityDisplay()
  chat.state = sampleState({
    me_display_name: 'Panni',
    display_names: { bence: 'Bence a futó', Anna: 'Anna' },
    name_aliases: { Benő: 'Bence' },
  })
  expect(['anna', 'Bence', 'Benő', 'Réka'].map(displayName)).toEqual(['Panni', 'Bence a futó', 'Bence a futó', 'Réka'])
})

test('the emoji panel has everything that its search can name', () => {
  installEmojiCatalog()
  const categories = pageGlobal<() => { id: string; items: string[] }[]>('kvdChatComposerEmojiCatalog')!()
  expect(categories.map(({ id }) => id)).toHaveLength(8)
  expect(categories[0]!.id).toBe('smileys')
  const all = categories.flatMap(({ items }) => items)
  expect(new Set(all).size).toBe(all.length)
  const named =
    '😂 🤣 😆 😁 😄 😃 😀 😭 😢 🥲 ❤️ 💕 💞 💓 💗 💖 💘 💝 👍 👏 🔥 💥 🍺 🍻 🎵 🎶 🎧 🎤 ✅ 👌 🆗 ❌ 👎 ' +
    '😡 🤬 😠 😘 😚 😙 🚗 🚕 🚙 🍕 🍔 🍟 🐶 🐱 🐭 🦊 🐻'
  expect(all).toEqual(expect.arrayContaining(named.split(' ')))
})

test('one press of the Back key closes one layer', () => {
  installNativeBack()
  const back = pageGlobal<() => string>('kvdPelorixHandleNativeBack')!
  const panel = $('kvdPelorixPanel')!
  expect(back()).toBe('not_handled')

  panel.classList.remove('home-mode')
  $('kvdPelorixBack')!.addEventListener('click', () => panel.classList.add('home-mode'))
  const open = { menu: true, edit: true }
  const closeByKey = (layer: keyof typeof open) => (press: Event) => {
    if (!open[layer]) return
    press.preventDefault()
    open[layer] = false
  }
  document.addEventListener('keydown', closeByKey('menu'))
  $('kvdPelorixIn')!.addEventListener('keydown', closeByKey('edit'))
  const dialog = document.createElement('dialog')
  panel.append(dialog)
  dialog.showModal()

  const layers = () => [dialog.open, open.menu, open.edit, !panel.classList.contains('home-mode')]
  void kvdAlert('SOS')
  expect([chatAsks(), back(), chatAsks(), ...layers()]).toEqual([true, 'thread_closed', false, true, true, true, true])
  const presses = [1, 2, 3, 4].map(() => [back(), ...layers()])
  expect(presses).toEqual([
    ['thread_closed', false, true, true, true],
    ['thread_closed', false, false, true, true],
    ['thread_closed', false, false, false, true],
    ['thread_closed', false, false, false, false],
  ])
  expect(back()).toBe('not_handled')
})
