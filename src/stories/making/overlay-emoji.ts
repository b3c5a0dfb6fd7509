/** The emoji that can be put on a story. */
import close from '../../../art/icons/close.svg'
import { icon } from '../../core/icons.ts'
import { build, html } from '../../core/text.ts'

const kvdStoryEmojiChoices = (
  '😀 😃 😄 😁 😂 🤣 😭 🥺 😅 🙃 😉 😊 🥰 😍 😘 😋 😜 🤩 😎 😇 🤔 🤭 🙄 😮 😱 😢 😤 😡 🤯 🤗 🫶 👍 👏 🙌 💪 🙏 ❤️ 🩷 💙 💚 💜 ' +
  '💔 💯 ✨ 🔥 ⭐ 🎉 🎂 🎵 💃 🕺 🌈 ☀️ 🌙 🌻 🌹 🍀 🐱 🐶 🦋 🫂 🍕 🍦 🥂 ☕ 🎁'
).split(' ')

/** `choose` also learns how large the emoji shows on its button, in pixels. */
export function emojiPanel(choose: (emoji: string, size: number) => void, leave: () => void): HTMLElement {
  const panel = build(
    html`<div class="kvdStoryEmojiPanel sheet" role="group" aria-label="Emoji-választó" hidden>
      <div class="kvdStoryEmojiHead sheetTop">
        <strong>Válassz emojit</strong><button type="button" class="round" aria-label="Bezárás">${icon(close)}</button>
      </div>
      <div class="kvdStoryEmojiGrid">
        ${kvdStoryEmojiChoices.map((emoji) => html`<button type="button" aria-label="${emoji}">${emoji}</button>`)}
      </div>
    </div>`,
  )
  panel.querySelector('.kvdStoryEmojiHead > button')!.addEventListener('click', leave)
  panel.querySelector('.kvdStoryEmojiGrid')!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button')
    if (button) choose(button.textContent, parseFloat(getComputedStyle(button).fontSize))
  })
  return panel
}
