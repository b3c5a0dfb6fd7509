/** The owner of the website's notices decides who sees their room, and who may write there. */
import { chat, me } from '../core/chat.ts'
import { ownsNotices } from '../core/model/conversations.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { onNewIntent } from '../core/model/intent.ts'
import { nameKey, same } from '../core/names.ts'
import { $ } from '../core/page.ts'
import type { Flag } from '../core/records.ts'
import { onSessionEnd } from '../core/wire/session-end.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { newDraft, visibilityDialog, type Draft } from '../home/visibility-dialog.ts'

interface RoomDraft extends Draft {
  /** Another conversation may be open when it is saved. */
  conversation: number
}

interface RoomAccess {
  members: string[]
  access: { name: string; can_view?: Flag; can_write?: Flag }[]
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
  onNewIntent(dialog.close)
  onSessionEnd(dialog.close)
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
  const answer = await api<RoomAccess>('conversation_visibility_get', { conversation_id: draft.conversation })
  if (!answer.ok) return `Nem nyílt meg: ${reasonOf(answer)}`
  const access = new Map(answer.access?.map((row) => [nameKey(row.name), row]))
  draft.people = (answer.members ?? []).filter(Boolean).map((name) => {
    const { can_view, can_write } = access.get(nameKey(name)) ?? {}
    const isSelf = same(name, me())
    const view = isSelf || can_view === 1
    return { name, isSelf, view, write: isSelf || (view && can_write === 1) }
  })
  return ''
}
