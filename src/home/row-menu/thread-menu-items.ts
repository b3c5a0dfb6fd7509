/** What the list's menu offers for a conversation. */
import archive from '../../../art/icons/archive.svg'
import bell from '../../../art/icons/bell.svg'
import block from '../../../art/icons/block.svg'
import eyeHidden from '../../../art/icons/eye-hidden.svg'
import gift from '../../../art/icons/gift.svg'
import muteBell from '../../../art/icons/mute-bell.svg'
import people from '../../../art/icons/people.svg'
import pin from '../../../art/icons/pin.svg'
import trash from '../../../art/icons/trash.svg'
import unread from '../../../art/icons/unread.svg'
import { openGiftModal } from '../../appearance/gift-picker.ts'
import type { ListSetting } from '../../conversation/frame/list-actions.ts'
import { removeFromList } from '../../conversation/frame/removal.ts'
import { doors } from '../../core/later.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import {
  convOtherMembers,
  convTitle,
  isWebNotifyConversation,
  kvdQxThreadIsMuted,
} from '../../core/model/conversations.ts'
import type { Conversation } from '../../core/records.ts'
import { changeSetting } from './thread-settings.ts'
import { openVisibilityEditor } from './visibility-editor.ts'

export interface Item {
  action: string
  icon: string
  label: string
  run(): unknown
}

export function itemsFor(conversation: Conversation): Item[] {
  const { id, type, my_is_pinned: isPinned, my_archived: isArchived, my_blocked: isBlocked } = conversation
  const isMuted = kvdQxThreadIsMuted(conversation)
  const setting = (action: ListSetting, drawing: string, label: string, isOn: unknown = false): Item => ({
    action,
    icon: drawing,
    label,
    run: () => changeSetting(id, action, isOn ? 0 : 1),
  })
  // Nobody blocks themselves, or founds a group with themselves.
  const isSelf = conversation.is_self === 1
  const items: (Item | false)[] = [
    setting('pin', pin, isPinned ? 'Rögzítés levétele' : 'Rögzítés', isPinned),
    setting('archive', archive, isArchived ? 'Archívból vissza' : 'Archiválás', isArchived),
    setting('mute', isMuted ? muteBell : bell, isMuted ? 'Némítás feloldása' : 'Némítás', isMuted),
    // The one that one press sends there.
    { action: 'gift', icon: gift, label: 'Ajándék / cucc küldése', run: () => openGiftModal(conversation) },
    !isWebNotifyConversation(conversation) && {
      action: 'visibility',
      icon: eyeHidden,
      label: 'Ki láthat engem',
      run: openVisibilityEditor,
    },
    type === 'private' && !isSelf && groupItem(conversation),
    setting('unread', unread, 'Olvasatlanná jelölés'),
    !isSelf && setting('block', block, isBlocked ? 'Tiltás feloldása' : 'Tiltás', isBlocked),
    {
      action: 'delete',
      icon: trash,
      label: type === 'private' ? 'Beszélgetés törlése' : 'Törlés',
      run: () => removeFromList(conversation),
    },
  ]
  return items.filter((item) => item !== false)
}

function groupItem(conversation: Conversation): Item {
  const others = convOtherMembers(conversation)
  return {
    action: 'group',
    icon: people,
    label: `Csoportos chat: ${others[0] ?? (convTitle(conversation) || 'Beszélgetés')}`,
    run: () => (others.length ? doors.openGroup?.(others) : kvdAlert('Ehhez nincs másik tag.')),
  }
}
