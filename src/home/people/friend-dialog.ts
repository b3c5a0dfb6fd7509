/**
 * The dialog about friendships: the requests that came in, those that went out, one friend, or somebody to be blocked.
 */
import close from '../../../art/icons/close.svg'
import { chat, me } from '../../core/chat.ts'
import { icon } from '../../core/icons.ts'
import { doors } from '../../core/later.ts'
import { kvdChatHomeGuardHoldRelease } from '../../core/layers/held-release.ts'
import { kvdChatFriendsEnabled, kvdChatFriendStatus, type FriendRelation } from '../../core/model/friend-gate.ts'
import { displayName, same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { build, fill, html, type Markup } from '../../core/text.ts'
import { friendButton, friendFailure, kvdChatFriendUpdate, pressedStep, type FriendStep } from './friends.ts'

interface Kind {
  /** Empty for the member's own name. */
  title: string
  /** How those whom it is about stand to the signed-in member. */
  relation: FriendRelation
  steps: readonly FriendStep[]
  empty?: string
}

const kinds = {
  received: {
    title: 'Ismerősnek jelölések',
    relation: 'incoming',
    steps: ['accept', 'decline', 'block'],
    empty: 'Nincs függőben lévő jelölés.',
  },
  sent: {
    title: 'Küldött jelölések',
    relation: 'outgoing',
    steps: ['cancel'],
    empty: 'Nincs függőben lévő küldött jelölés.',
  },
  friend: { title: '', relation: 'accepted', steps: ['remove', 'block'] },
  block: { title: 'Letiltod ezt a tagot?', relation: 'incoming', steps: ['block'] },
} satisfies Record<string, Kind>

export type FriendDialog = keyof typeof kinds

interface Options {
  /** Whom it is about; the two lists are about everybody who fits. */
  peer?: string
  /** A finger that held a button opened it, and still has to lift. */
  held?: boolean
}

export const installFriendDialog = (): void => void (doors.kvdChatFriendDialog = kvdChatFriendDialog)

export function kvdChatFriendDialog(name: FriendDialog, { peer = '', held = false }: Options = {}): void {
  const kind: Kind = kinds[name]
  if (!me() || !kvdChatFriendsEnabled() || page.panel.querySelector('.kvdChatFriendsDialog[open]')) return
  if (peer && kvdChatFriendStatus(peer) !== kind.relation) return
  const dialog = buildDialog(name, kind.title || displayName(peer))
  const paint = (): void => fill(partOf(dialog, 'Body'), rows(kind, peer))
  paint()
  answerPresses(dialog, { paint, staysOpen: !peer })
  page.panel.append(dialog)
  dialog.showModal()
  if (held) kvdChatHomeGuardHoldRelease((target) => dialog.contains(target) || isFriendsButton(target, peer))
}

const isFriendsButton = (target: Element, peer: string): boolean =>
  same(target.closest<HTMLElement>('.kvdChatFriendManage')?.dataset.peer, peer)

const partOf = (dialog: HTMLElement, part: 'Body' | 'Status'): HTMLElement =>
  dialog.querySelector<HTMLElement>(`.kvdChatFriendDialog${part}`)!

const buildDialog = (name: FriendDialog, title: string): HTMLDialogElement =>
  build<HTMLDialogElement>(
    html`<dialog
      class="kvdChatStoryDialog kvdChatFriendsDialog ${['friend', 'block'].includes(name) && 'kvdChatFriendManageDialog'}"
      data-friend-dialog="${name}"
      aria-label="${title}"
    >
      <div class="kvdChatFriendDialogSheet sheet">
        <div class="kvdChatFriendDialogHeader sheetTop">
          <h2>${title}</h2>
          <button type="button" class="kvdChatFriendDialogClose round" aria-label="Bezárás">${icon(close)}</button>
        </div>
        <div class="kvdChatFriendDialogBody"></div>
        <div class="kvdChatFriendDialogStatus" role="status"></div>
      </div>
    </dialog>`,
  )

function rows({ title, relation, steps, empty }: Kind, peer: string): Markup {
  const members = peer ? [peer] : membersWith(relation)
  if (!members.length) return html`<p class="kvdChatHomeEmpty">${empty}</p>`
  const buttons = steps.map((step) => friendButton(step, step === 'cancel' ? 'kvdChatFriendCancel' : ''))
  return html`${members.map(
    (member) =>
      html`<div class="kvdChatFriendRow" data-peer="${member}">
        ${title && html`<strong>${displayName(member)}</strong>`}${buttons}
      </div>`,
  )}`
}

const membersWith = (wanted: FriendRelation): string[] =>
  Object.entries(chat.state?.friendships ?? {})
    .filter(([, relation]) => relation === wanted)
    .map(([member]) => member)

interface Answers {
  paint(): void
  /** A list stays for the next request; a dialog about one member has done its work. */
  staysOpen: boolean
}

function answerPresses(dialog: HTMLDialogElement, { paint, staysOpen }: Answers): void {
  const account = me()
  const body = partOf(dialog, 'Body')
  const status = partOf(dialog, 'Status')

  async function take(step: FriendStep, peer: string): Promise<void> {
    if (body.inert || !same(me(), account) || !kvdChatFriendsEnabled()) return
    body.inert = true
    status.textContent = ''
    const outcome = await kvdChatFriendUpdate(peer, step)
    body.inert = false
    if (!dialog.open) return
    if (outcome === 'refused') status.textContent = friendFailure
    else if (outcome === 'done' && staysOpen) paint()
    else dialog.close()
  }

  dialog.addEventListener('close', () => dialog.remove())
  dialog.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return
    const step = pressedStep(target)
    const peer = target.closest<HTMLElement>('.kvdChatFriendRow')?.dataset.peer
    if (step && peer) void take(step, peer)
    else if (target === dialog || target.closest('.kvdChatFriendDialogClose')) dialog.close()
  })
}
