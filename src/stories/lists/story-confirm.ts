/** The question that a dialog of the stories asks before a step. It goes with that dialog. */
import { page } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { kvdChatStory } from './story-model.ts'

/** True only when the positive button answered. */
export function kvdChatStoryConfirm(title: string, copy: string, negative: string, positive: string): Promise<boolean> {
  const asker = [kvdChatStory.editor, kvdChatStory.composer, kvdChatStory.dialog].find((dialog) => dialog?.open)
  if (!asker) return Promise.resolve(false)
  const question = build<HTMLDialogElement>(
    html`<dialog class="kvdChatStoryConfirm" aria-label="${title}">
      <h2 class="kvdPelorixDialogTitle">${title}</h2>
      <p class="kvdPelorixDialogBody">${copy}</p>
      <footer class="kvdPelorixDialogActions">
        <button type="button" class="kvdPelorixDialogBtn answer">${negative}</button
        ><button type="button" class="kvdPelorixDialogBtn kvdPelorixDialogOk answer primary" value="accept">
          ${positive}
        </button>
      </footer>
    </dialog>`,
  )
  for (const button of question.querySelectorAll('button')) {
    button.addEventListener('click', () => question.close(button.value))
  }
  const leave = (): void => question.close()
  asker.addEventListener('close', leave)
  page.panel.append(question)
  question.showModal()
  return new Promise((resolve) =>
    question.addEventListener('close', () => {
      asker.removeEventListener('close', leave)
      question.remove()
      resolve(question.returnValue === 'accept')
    }),
  )
}
