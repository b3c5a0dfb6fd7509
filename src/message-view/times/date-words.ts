/**
 * When something was written, in short Hungarian words that age: the hour alone, then the weekday, then the date.
 * Times are Unix seconds; days and hours are those of the device.
 */
import { nowSeconds } from '../../core/chat.ts'
import { dateOf, time } from '../../core/clock.ts'

const months = ['jan.', 'febr.', 'márc.', 'ápr.', 'máj.', 'jún.', 'júl.', 'aug.', 'szept.', 'okt.', 'nov.', 'dec.']
const weekdays = ['V', 'H', 'K', 'Sze', 'Cs', 'P', 'Szo']

const daySeconds = 24 * 60 * 60
const dayMs = daySeconds * 1000

const monthAndDay = (date: Date): string => `${months[date.getMonth()]} ${date.getDate()}.`

/** The time under a message: it changes with the message's age in hours, not at midnight. */
export function postTime(seconds: unknown): string {
  const date = dateOf(seconds)
  if (!date) return ''
  const clock = time(seconds)
  const age = nowSeconds() - Number(seconds)
  if (age >= 7 * daySeconds) return `${monthAndDay(date)} ${clock}`
  return age >= daySeconds ? `${weekdays[date.getDay()]}, ${clock}` : clock
}

/** The number of a date's calendar day: two dates of the same day have the same. */
export const kvdQxDateDayV1 = (date: Date): number =>
  Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / dayMs

/** The words between the rows: they change at midnight. */
export function kvdQxDateSeparatorLabelV1(seconds: unknown): string {
  const date = dateOf(seconds)
  if (!date || Number(seconds) <= 0) return ''
  const clock = time(seconds)
  const daysAgo = kvdQxDateDayV1(new Date(nowSeconds() * 1000)) - kvdQxDateDayV1(date)
  if (daysAgo === 0) return clock
  if (daysAgo === 1) return `Tegnap ${clock}`
  if (daysAgo > 1 && daysAgo <= 7) return `${weekdays[date.getDay()]} ${clock}`
  return `${date.getFullYear()}. ${monthAndDay(date)} ${clock}`
}
