/** The owner of the website's notices decides who sees their room, and who may write there. */
import { chat, me } from '../core/chat.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { ownsNotices } from '../core/model/conversations.ts'
import { $ } from '../core/page.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { newDraft, peopleOf, visibilityDialog, type Access, type Draft } from '../home/row-menu/visibility-dialog.ts'

interface RoomDraft extends Draft {
  /** Another conversation may be open when it is saved. */
  conversation: number
}

const dialog = visibilityDialog<RoomDraft>({
  id: 'kvdQxWebNotifyVisibilityModal',
  label: 'Weboldal értesítések láthatósága',
  heading: 'Ki lássa ezt?',
  hint: 'Ez csak a Weboldal értesítések chatablak láthatósága. A komment push továbbra is csak annak megy, akit a videó érint.',
  viewHead: 'Lássa',
  get selfNote() {
    return `${me()}, mindig bent marad`
  },
  load,
  async save({ conversation, people }) {
    const those = (right: 'view' | 'write') => people.filter((one) => one[right]).map(({ name }) => name)
    const lists = { conversation_id: conversation, view: those('view'), write: those('write') }
    const answer = await api('conversation_visibility_set', lists)
    return answer.ok ? '' : `Nem ment el: ${reasonOf(answer)}`
  },
})

export const kvdQxCloseWebNotifyVisibilityModal = dialog.close

export function installNoticeVisibility(): void {
  $('kvdPelorixWebNotifyVisibilityBtn')?.addEventListener('click', () => void kvdQxOpenWebNotifyVisibilityModal())
}

export async function kvdQxOpenWebNotifyVisibilityModal(): Promise<void> {
  if (!chat.current || !ownsNotices(chat.currentConv)) {
    return void kvdAlert('Ezt csak Halvo állítja a Weboldal értesítések beszélgetésben.')
  }
  setMenu(false)
  await dialog.open({ ...newDraft(), conversation: chat.current })
}

/** Who is not listed with a right has none. */
async function load(draft: RoomDraft): Promise<string> {
  const answer = await api<Access>('conversation_visibility_get', { conversation_id: draft.conversation })
  if (!answer.ok) return `Nem nyílt meg: ${reasonOf(answer)}`
  draft.people = peopleOf(answer, 0)
  return ''
}
