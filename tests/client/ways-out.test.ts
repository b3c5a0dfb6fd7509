/** The main menu's entries that empty, leave or end the open conversation. */
import { expect, test, vi } from 'vitest'
import { chat, conversationById } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { kvdQxUpdateMenuScope } from '../../src/home/menu/menu-scope.ts'
import { installWaysOut } from '../../src/home/menu/ways-out.ts'
import { group, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const entries = ['kvdPelorixClearBtn', 'kvdPelorixLeaveGroupBtn', 'kvdPelorixDeleteGroupBtn']

function open(conversation: Conversation): string[] {
  chat.state = sampleState({ conversations: [conversation] })
  Object.assign(chat, { current: conversation.id, currentConv: conversation })
  page.panel.classList.remove('home-mode')
  kvdQxUpdateMenuScope()
  return entries.filter((id) => !$(id)!.hidden)
}

test('every way out is offered to those who may take it, and asks first', async () => {
  startPage()
  connectRooms()
  installWaysOut()
  const [clear, leave, end] = entries
  expect(open(privateWith('Bence', 1))).toEqual([clear])
  expect(open(group(2, ['Réka'], { can_leave_group: 1, can_delete_group: 1, my_blocked: 1 }))).toEqual([clear])
  expect(open(group(2, ['Réka'], { can_leave_group: 1, can_delete_group: 1 }))).toEqual([clear, leave, end])
  for (const [id, question] of [
    [clear, 'Üríted ezt a beszélgetést csak nálad?'],
    [end, 'Törlöd ezt a csoportot mindenkinél?\n\nCsoport 2'],
    [leave, 'Kilépsz ebből a csoportból?\n\nCsoport 2\n\nNálad eltűnik a beszélgetéslistából'],
  ] as const) {
    $(id!)!.click()
    await vi.waitFor(() => expect(document.querySelector('.kvdPelorixDialogBody')!.textContent).toContain(question))
  }
  expect(site.requests).toEqual([])
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
  await vi.waitFor(() => expect(conversationById(2)).toBeUndefined())
  expect([chat.current, site.requests.map(({ action }) => action)]).toEqual([0, ['leave_group']])
})
