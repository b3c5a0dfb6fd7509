/** The main menu's ways out of the open conversation: emptied for the member alone, left, or ended for everybody. */
import { clearForMe, deleteGroupFromList, leaveGroup } from '../../conversation/frame/removal.ts'
import { chat } from '../../core/chat.ts'
import { $ } from '../../core/page.ts'

const ways = {
  kvdPelorixClearBtn: clearForMe,
  kvdPelorixLeaveGroupBtn: leaveGroup,
  kvdPelorixDeleteGroupBtn: deleteGroupFromList,
}

export function installWaysOut(): void {
  for (const [id, take] of Object.entries(ways)) {
    $(id)?.addEventListener('click', () => {
      if (!chat.current || !chat.currentConv) return
      void take(chat.currentConv)
    })
  }
}
