/** Gifts that one tap sends, where the member chooses them, and how they fly. The pictures of this site never load. */
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { installEntryGift } from '../../site/page/modules/entry-gift.ts'
import { installGiftPermissions } from '../../src/account/gift-permissions.ts'
import { playReceivedGift } from '../../src/appearance/gift-arrivals.ts'
import { kvdQxSyncGiftPermissionsV1, onGiftsChanged } from '../../src/appearance/gift-catalogue.ts'
import { installGiftFlights, kvdQxPlayBeerGift } from '../../src/appearance/gift-flight.ts'
import { kvdQxGiftById } from '../../src/appearance/gift-messages.ts'
import { installGiftPicker, openGiftModal } from '../../src/appearance/gift-picker.ts'
import { installGifts } from '../../src/appearance/gifts.ts'
import { installComposer } from '../../src/composer/box/composer-events.ts'
import { sendIntent } from '../../src/composer/box/composer-guards.ts'
import { updateMobileSendIcon } from '../../src/composer/box/send-button.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { paintToggles, installMenuToggles } from '../../src/home/menu/menu-toggles.ts'
import { message, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const version = 'abcdef0123456789'
const cake = { name: 'Torta', acc: 'tortát', icon: '<b>🎂</b>', preview: 'torta.exe' }

beforeAll(() => {
  installEntryGift()
  onGiftsChanged(updateMobileSendIcon)
})

beforeEach(() => {
  startPage()
  connectRooms()
  for (const old of flying()) old.remove()
  Object.assign(sendIntent, { kvdQxSendPointerIntentV1: null, kvdQxLastNonGiftSendV1: { cid: 0, at: 0 } })
  chat.state = sampleState()
  open(1)
  installComposer()
  document.documentElement.className = 'kvd-qxchat-mobile-like'
  installGifts()
  installGiftFlights()
  installGiftPicker()
  updateMobileSendIcon()
})

function open(id: number): void {
  chat.current = id
  chat.currentConv = privateWith('Bence', id)
  page.panel.classList.remove('home-mode')
}

const allow = (...ids: string[]) => kvdQxSyncGiftPermissionsV1({ gift_allowed_ids: ids })
const flying = () => [...document.querySelectorAll('[data-kvd-beer-overlay]')]
const button = () => page.send!
const sent = () => site.asked('send').map(({ body }) => [body.body, body.quick_gift])
const tiles = () => [...document.querySelectorAll<HTMLElement>('.kvdQxGiftPickerOverlay:not([hidden]) [data-gift-id]')]
const chosen = () => tiles().find(({ ariaPressed }) => ariaPressed === 'true')?.dataset.giftId

describe('the server’s gifts', () => {
  test('are learned with what the member may send, and asked for when an answer only names them', async () => {
    const catalogue = {
      cake: { ...cake, sound: { file: 'torta.wav', at: 0.8 }, sprite: { file: 'torta.png', size: 9 } },
      bell: { name: 'Csengő', acc: 'csengőt', preview: 'csengo.webp', sound: { file: 'csengo.mp3', at: 0.75 } },
      beer: { name: 'Nem sör', acc: 'nem sört' },
      Cake: cake,
      empty: null,
    }
    const fields = { gift_allowed_ids: ['cake'], gift_catalog_version: version }
    site.answer('gift_catalog', { ok: true, ...fields, gift_catalog: catalogue })
    kvdQxSyncGiftPermissionsV1({ gift_catalog_version: version, gift_catalog: catalogue })
    expect(kvdQxGiftById('cake')).toBeNull()
    kvdQxSyncGiftPermissionsV1(fields)
    kvdQxSyncGiftPermissionsV1(fields)
    await vi.waitFor(() => expect(button().title).toBe('Torta küldése'))
    expect(site.asked('gift_catalog')).toHaveLength(1)
    const address = (file: string) => `assets/gifts/${file}?v=${version}`
    expect(kvdQxGiftById('cake')).toMatchObject({ preview: '', sound: null, sprite: { url: address('torta.png') } })
    const sound = { url: address('csengo.mp3'), at: 0.75 }
    expect(kvdQxGiftById('bell')).toMatchObject({ icon: '🎁', preview: address('csengo.webp'), sound })
    expect([kvdQxGiftById('beer')!.name, kvdQxGiftById('empty')]).toEqual(['Sör', null])
    expect(chat.state!.gift_catalog_version).toBe(version)
    // Its icon is a text, whatever it holds.
    expect(button().querySelector('.kvdQxQuickGiftBtnVis')!.textContent).toBe(cake.icon)
  })

  test('a refused gift leaves the button at once', async () => {
    site.answer('send', { ok: false, err: 'forbidden_gift', gift_allowed_ids: ['diaper'] })
    button().click()
    await vi.waitFor(() => expect(button().title).toBe('Pelenka küldése'))
  })
})

describe('one tap', () => {
  test('on the button of an empty box sends a gift, once for a double click', async () => {
    await userEvent.dblClick(button())
    await vi.waitFor(() => expect(sent()).toEqual([['[[gift:like]]', 1]]))
    expect(page.log.querySelector('.kvdQxGiftInlineMsg')!.textContent).toContain('like jelet küldtem neki')
    await vi.waitFor(() => expect(flying()).toHaveLength(1))
    // The mouse leaves no focus behind on the button.
    await userEvent.keyboard('{Enter}')
    expect(sent()).toHaveLength(1)
  })

  test('that may have been meant for a text sends none', async () => {
    await userEvent.click(page.inp!)
    await userEvent.keyboard('szia')
    // Two presses, not one double click.
    button().click()
    button().click()
    await vi.waitFor(() => expect(sent()).toEqual([['szia', 0]]))
    for (const state of [{ kvdQxComposerComposingV1: true }, { kvdQxComposerPendingInputV1: true }]) {
      Object.assign(sendIntent, { kvdQxLastNonGiftSendV1: { cid: 0, at: 0 }, ...state })
      button().click()
      Object.assign(sendIntent, { kvdQxComposerComposingV1: false, kvdQxComposerPendingInputV1: false })
    }
    expect(sent()).toHaveLength(1)
  })

  test('sends nothing when the member may send none, or wants no such button', async () => {
    allow()
    expect([button().title, button().childElementCount]).toEqual(['Nincs küldhető ajándék', 0])
    allow('beer')
    installMenuToggles()
    paintToggles()
    const toggle = $('kvdPelorixQuickGiftEnabledBtn')!
    toggle.click()
    const dialog = () => document.querySelector('.kvdPelorixDialogBody')?.textContent
    // The answer doesn't say that anything was stored.
    await vi.waitFor(() => expect(dialog()).toBe('A gyorsajándék beállítását nem sikerült menteni. Próbáld újra.'))
    document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
    expect(toggle.textContent).toContain('Gyorsajándék gomb: BE')
    site.answer('quick_gift_set', { ok: true, quick_gift_enabled: 0 })
    toggle.click()
    expect(toggle.textContent).toContain('Gyorsajándék gomb: KI')
    await vi.waitFor(() => expect(toggle.ariaDisabled).toBe('false'))
    updateMobileSendIcon()
    expect(button().title).toBe('Gyorsajándék kikapcsolva')
    button().click()
    openGiftModal()
    expect([sent(), tiles()]).toEqual([[], []])
  })
})

test('every conversation has its own gift, chosen in a sheet that follows what is allowed', async () => {
  allow('beer', 'like', 'fries')
  openGiftModal()
  expect([tiles().length, chosen()]).toEqual([3, 'like'])
  tiles()[0]!.click()
  expect([tiles(), button().title]).toEqual([[], 'Sör küldése'])
  button().click()
  await vi.waitFor(() => expect(sent()).toEqual([['🍺', 1]]))

  openGiftModal({ id: 2 })
  expect(chosen()).toBe('like')
  tiles()[2]!.focus()
  allow('fries', 'beer')
  expect([tiles().length, chosen(), (document.activeElement as HTMLElement).dataset.giftId]).toEqual([
    2,
    'beer',
    'fries',
  ])
  await userEvent.keyboard('{Enter}')
  expect(button().title).toBe('Sör küldése')
  open(2)
  updateMobileSendIcon()
  expect(button().title).toBe('Mekis krumpli küldése')
  openGiftModal()
  await userEvent.keyboard('{Escape}')
  expect(tiles()).toEqual([])
})

describe('a flight', () => {
  test('takes the place of an earlier one, lets presses through and ends by itself', async () => {
    void kvdQxPlayBeerGift('Bence', 'a', 'vimo')
    await vi.waitFor(() => expect(flying()).toHaveLength(1))
    const [first] = flying()
    void kvdQxPlayBeerGift('Bence', 'b', 'nincs ilyen')
    void kvdQxPlayBeerGift('Bence', 'b', 'beer')
    await vi.waitFor(() => expect(first!.isConnected).toBe(false))
    // Without its photos the beer is a drawn one.
    expect(flying().map((overlay) => overlay.querySelector('.giftMug') !== null)).toEqual([true])
    expect(document.elementFromPoint(innerWidth / 2, innerHeight - 60)!.closest('[data-kvd-beer-overlay]')).toBeNull()
    await vi.waitFor(() => expect(flying()).toEqual([]))
  })

  test('of a received gift happens once, in its conversation, and never for an own one', async () => {
    const gift = (id: number, fields: Partial<Message> = {}) =>
      message(id, { body: '[[gift:vimo]]', was_unread_for_me: 1, ...fields })
    const append = vi.spyOn(document.body, 'append')
    let others = 0
    const arrives = async (received: Message, onlyRecent = false): Promise<boolean> => {
      playReceivedGift([received, message(999)], chat.current, onlyRecent)
      // Whatever was going to fly has done so before this one.
      await kvdQxPlayBeerGift('', `other ${++others}`, 'vimo')
      return append.mock.calls.splice(0).length === 2
    }
    expect(await arrives(gift(1))).toBe(true)
    expect(await arrives(gift(1))).toBe(false)
    expect(await arrives(gift(2, { sender: 'Anna' }))).toBe(false)
    expect(await arrives(gift(3, { was_unread_for_me: 0 }))).toBe(false)
    expect(await arrives(gift(4, { conversation_id: 2 }))).toBe(false)
    expect(await arrives(gift(5, { created_at: 1 }), true)).toBe(false)
    // Another start of the page, which remembers.
    installGifts()
    installGiftPicker()
    expect(await arrives(gift(1))).toBe(false)
    expect(await arrives(gift(6))).toBe(true)

    const story = document.body.appendChild(document.createElement('dialog'))
    story.showModal()
    expect(await arrives(gift(7))).toBe(false)
    story.close()
    await vi.waitFor(() => expect(append).toHaveBeenCalledTimes(1))
    append.mockClear()
    expect(await arrives(gift(7))).toBe(false)
  })
})

test('the owner switches gifts on and off for each member', async () => {
  const members = [
    { name: 'Bence', label: 'Bence', allowed_ids: ['beer'] },
    { name: 'Réka', label: 'Réka néni', allowed_ids: [] },
  ]
  site.answer('gift_permissions_get', { ok: true, members, gifts: { beer: 'Sör', like: 'Like' } })
  site.answer('gift_permissions_set', { ok: true, gift_allowed_ids: ['beer', 'like'] })
  installGiftPermissions()
  const says = () => $('kvdQxGiftPermissionsStatus')!.textContent
  const toggles = () => [...$('kvdQxGiftPermissionsList')!.querySelectorAll('button')]
  const allowed = () => toggles().map(({ ariaChecked }) => ariaChecked)
  $('kvdQxGiftPermissionsBtn')!.click()
  const chooser = $('kvdQxGiftPermissionsMember') as HTMLSelectElement
  await vi.waitFor(() => expect(chooser.disabled).toBe(false))
  expect([...chooser.options].map(({ text }) => text)).toEqual(['Válassz tagot', 'Bence', 'Réka néni (Réka)'])
  expect(toggles()).toEqual([])
  await userEvent.selectOptions(chooser, 'Bence')
  expect(allowed()).toEqual(['true', 'false'])
  toggles()[1]!.click()
  toggles()[0]!.click()
  await vi.waitFor(() => expect(says()).toBe('Mentve.'))
  expect(allowed()).toEqual(['true', 'true'])
  expect(site.asked('gift_permissions_set').map(({ body }) => [body.target, body.gift_id, body.allowed])).toEqual([
    ['Bence', 'like', 1],
  ])
  site.answer('gift_permissions_set', { ok: false, err: 'db_busy' })
  toggles()[0]!.click()
  await vi.waitFor(() => expect(says()).toBe('Nem sikerült menteni. Próbáld újra.'))
  expect(allowed()).toEqual(['true', 'true'])
})
