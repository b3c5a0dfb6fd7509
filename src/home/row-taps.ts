/** What a press on the list does: one listener on the log serves all rows, however often they are drawn anew. */
import { changeListSetting } from '../conversation/frame/list-actions.ts'
import { readAhead } from '../conversation/opening/local-paint.ts'
import { isResident } from '../conversation/opening/resident-threads.ts'
import { kvdQxArmReadForConversation, kvdQxClearReadActive } from '../conversation/reading/read-marks.ts'
import { ask } from '../core/ask.ts'
import { chat, conversationById } from '../core/chat.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { ignoreSecondTapNow } from '../core/layers/second-tap.ts'
import { page } from '../core/page.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadState } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxOpenSelfConversation } from './beginning/own-notes.ts'
import { closeHomeFolder } from './ground/folders.ts'
import { tellWhoIsThere } from './rows/group-avatar.ts'

export function installRowTaps(): void {
  page.log.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return
    const row = target.closest<HTMLButtonElement>('.kvdPelorixThreadBtn')
    const back = target.closest('.kvdQxArchiveBackBtn')
    if (row || back) ignoreSecondTapNow()
    if (back) return closeHomeFolder()
    if (row?.dataset.member) void restoreMember(row.dataset.member)
    else if (row?.dataset.cid) pressRow(row)
  })
  page.log.addEventListener('pointerdown', touch, { passive: true })
  page.log.addEventListener('pointerover', tellWhoIsThere, { passive: true })
}

function touch({ target }: PointerEvent): void {
  const id = Number((target as Element).closest<HTMLElement>('.kvdPelorixThreadBtn')?.dataset.cid)
  if (id > 0 && !isResident(id)) readAhead(id)
}

function pressRow(row: HTMLButtonElement): void {
  const id = Number(row.dataset.cid)
  if (row.dataset.longpress === '1') row.dataset.longpress = '0'
  else if (row.dataset.self && !id) void kvdQxOpenSelfConversation(row)
  else if (row.classList.contains('kvdQxBlockedThreadBtn')) void kvdQxRestoreBlockedConversation(id)
  else openRow(id, row.classList.contains('kvdQxArchivedThreadBtn'))
}

/** Looking into the archive reads nothing by itself. */
function openRow(id: number, archived: boolean): void {
  if (archived) kvdQxClearReadActive()
  else kvdQxArmReadForConversation(id)
  void ask.selectConv(id, { userInitiatedV829: true })
}

async function kvdQxRestoreBlockedConversation(id: number): Promise<void> {
  if (!id) return
  if (!conversationById(id)) await ask.loadState()
  if (!conversationById(id)?.my_blocked) return repaint()
  const answer = await changeListSetting(id, 'block', 0)
  if (answer.ok) await reload()
  else await kvdAlert(`Tiltás feloldása nem sikerült: ${reasonOf(answer)}`)
}

async function restoreMember(name: string): Promise<void> {
  const answer = await api('member_visibility_restore', { target: name })
  if (answer.ok) await reload()
  else await kvdAlert(`Visszahozás nem sikerült: ${reasonOf(answer)}`)
}

async function reload(): Promise<void> {
  await reloadState()
  repaint()
}

/** Meanwhile the member may have opened a conversation, which a paint of the list would close. */
function repaint(): void {
  if (!chat.current) ask.renderHome()
}
