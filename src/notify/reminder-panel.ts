/** The reminders' entry of the main menu, and the panel under it: a new reminder, the saved ones, the calendar. */
import { wait, whenIdle } from '../core/clock.ts'
import { guardAsync } from '../core/guard.ts'
import { $, pageGlobal } from '../core/page.ts'
import { num } from '../core/text.ts'
import { onReturn } from '../core/wake.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { kvdQxReadIsSlowV709 } from '../core/wire/read-speed.ts'
import { stateLoad } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { installReminderCalendar, loadCalendarStatus, refreshEvents, wantsCalendar } from './reminder-calendar.ts'
import {
  dayAndTime,
  isReminderNear,
  kvdReminderCheckDue,
  kvdReminderLoadList,
  kvdReminderLocalParts,
} from './reminders.ts'

/** What the fields propose, from now. */
const proposedSeconds = 600
/** A time that has just passed is still taken: filling in takes a while. */
const pastMs = 60_000

const startAfterMs = 4200
const makeWayMs = 2200
const mostTimesMakingWay = 3
const firstCheckAfterMs = 900
const nearMs = 70_000

const field = (id: string): HTMLInputElement | null => $(id) as HTMLInputElement | null
const fieldText = (id: string): string => field(id)?.value.trim() ?? ''

export function installReminders(): void {
  $('kvdPelorixReminderBtn')?.addEventListener('click', toggle)
  $('kvdPelorixReminderSave')?.addEventListener('click', save)
  $('kvdPelorixReminderNote')?.addEventListener('keydown', (press) => {
    if (press.key === 'Enter' && !press.isComposing && !press.repeat) void save()
  })
  $('kvdPelorixReminderList')?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-reminder-delete]')
    const id = button && num(button.dataset.reminderDelete)
    if (id) void remove(id)
  })
  // Nobody around the panel takes its presses for their own.
  $('kvdPelorixReminderPanel')?.addEventListener('click', (press) => press.stopPropagation())
  installReminderCalendar()

  setTimeout(() => whenIdle(() => void guardAsync(startChecks), 2500), startAfterMs)
  onReturn(() => {
    if (isReminderNear(nearMs)) setTimeout(kvdReminderCheckDue, 120)
  })
}

/** Conversations come first on a line that has trouble with them. */
async function startChecks(): Promise<void> {
  for (let times = 0; times < mostTimesMakingWay && lineIsNeeded(); times++) await wait(makeWayMs)
  await kvdReminderLoadList()
  setTimeout(kvdReminderCheckDue, firstCheckAfterMs)
}

const lineIsNeeded = (): boolean =>
  Boolean(pageGlobal<() => boolean>('kvdQxForegroundCriticalReadActiveV709')?.()) ||
  (kvdQxReadIsSlowV709() && stateLoad.qxStateFailCount > 0)

function toggle(): void {
  const panel = $('kvdPelorixReminderPanel')
  if (!panel) return
  panel.hidden = !panel.hidden
  $('kvdPelorixReminderBtn')!.ariaExpanded = String(!panel.hidden)
  if (panel.hidden) return
  const { date, time } = kvdReminderLocalParts(Date.now() / 1000 + proposedSeconds)
  for (const [id, value] of [
    ['kvdPelorixReminderDate', date],
    ['kvdPelorixReminderTime', time],
  ] as const) {
    const input = field(id)
    if (input) input.value = value
  }
  void kvdReminderLoadList()
  void loadCalendarStatus()
}

function kvdReminderSetStatus(text: string, isBad = false): void {
  const line = $('kvdPelorixReminderStatus')
  if (!line) return
  line.classList.toggle('is-bad', isBad)
  line.textContent = text
}

const refuse = (text: string): void => kvdReminderSetStatus(text, true)

async function save(): Promise<void> {
  const button = $('kvdPelorixReminderSave') as HTMLButtonElement
  if (button.disabled) return
  const date = fieldText('kvdPelorixReminderDate')
  const time = fieldText('kvdPelorixReminderTime')
  const note = fieldText('kvdPelorixReminderNote')
  if (!date || !time) return refuse('Nap és idő kell.')
  if (!note) return refuse('Írj rövid jegyzetet.')
  const at = new Date(`${date}T${time}`).getTime()
  if (!(at >= Date.now() - pastMs)) return refuse('Ez már elmúlt.')

  button.disabled = true
  kvdReminderSetStatus('Mentés...')
  askForNotifications()
  const gcal = wantsCalendar() ? 1 : 0
  const answer = await api<{ remind_at: number; gcal: { ok?: boolean } }>('save_reminder', {
    date,
    time,
    remind_at: Math.floor(at / 1000),
    note,
    gcal,
  })
  button.disabled = false
  if (document.activeElement === document.body) button.focus({ preventScroll: true })
  if (!answer.ok) return refuse(refusals[answer.err ?? ''] ?? `Mentés hiba: ${reasonOf(answer)}`)

  // What was written meanwhile is the next one.
  if (fieldText('kvdPelorixReminderNote') === note) field('kvdPelorixReminderNote')!.value = ''
  const calendar = answer.gcal?.ok ? ' · Google OK' : ' · Google nem ment, helyi megvan'
  kvdReminderSetStatus(`Mentve: ${dayAndTime(num(answer.remind_at))}${gcal ? calendar : ''}`)
  await kvdReminderLoadList()
  await refreshEvents()
}

const refusals: Record<string, string> = {
  past_time: 'Ez már elmúlt.',
  empty_note: 'Jegyzet kell.',
  too_many_reminders: 'Túl sok emlékeztetőd vár már. Törölj előbb néhányat.',
}

/** The browser's question may stay open for ever: the reminder doesn't wait for its answer. */
function askForNotifications(): void {
  const offered = pageGlobal<typeof Notification>('Notification')
  if (offered?.permission === 'default') void guardAsync(() => offered.requestPermission())
}

async function remove(id: number): Promise<void> {
  const answer = await api('delete_reminder', { id })
  if (!answer.ok) return refuse('Törlés hiba.')
  kvdReminderSetStatus('Törölve.')
  await kvdReminderLoadList()
  // The pressed button has gone with its row.
  if (document.activeElement === document.body) $('kvdPelorixReminderBtn')?.focus({ preventScroll: true })
  await refreshEvents()
}
