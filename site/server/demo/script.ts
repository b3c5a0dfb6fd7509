/** Reads the scripts of talk.ts: who said what, and when, counted back from the day on which the community is made. */

export interface Line {
  sender: string
  /** Unix seconds. */
  at: number
  body: string
  /** Names of pictures, without their ending. */
  pictures: string[]
  /** Position of the line that this one answers, -1 for none. */
  answers: number
  reactions: Record<string, string>
}

const weekdays = ['hétfő', 'kedd', 'szerda', 'csütörtök', 'péntek', 'szombat', 'vasárnap']
const unitSeconds: Record<string, number> = { perce: 60, órája: 3600, napja: 86_400 }

export function readScript(script: string, now: Date): Line[] {
  const lines: Line[] = []
  let clock = 0
  for (const text of joinedLines(script)) {
    if (text.startsWith('@ ')) {
      // Early in the week "last Sunday" may lie after "20 hours ago": what was said later stays later.
      clock = Math.max(clock, timeOf(text.slice(2), now))
    } else if (text.startsWith('+ ')) {
      const reactions = text.slice(2).split(', ')
      lines.at(-1)!.reactions = Object.fromEntries(reactions.map((reaction) => reaction.split(' ')))
    } else {
      const line = spokenLine(text, clock, lines)
      clock += 15 + Math.min(90, line.body.length)
      lines.push(line)
    }
  }
  return lines
}

/** What begins like none of the forms goes on with the message above, line breaks included. */
function joinedLines(script: string): string[] {
  const lines: string[] = []
  for (const text of script.trim().split('\n')) {
    if (/^(@ |\+ |\p{Lu}\p{Ll}+( ↩ [^:]+)?: )/u.test(text)) lines.push(text)
    else lines[lines.length - 1] += `\n${text}`
  }
  return lines
}

function spokenLine(text: string, at: number, earlier: Line[]): Line {
  const [, sender = '', word = '', spoken = ''] = /^(\S+)(?: ↩ ([^:]+))?: ([^]*)$/.exec(text) ?? []
  const pictures = /^\[(.+)\]$/.exec(spoken)?.[1]?.split(', ') ?? []
  return {
    sender,
    at,
    body: pictures.length ? '' : spoken,
    pictures,
    answers: word ? earlier.findLastIndex(({ body }) => body.includes(word)) : -1,
    reactions: {},
  }
}

/** "2 hét kedd 18:30" or "40 perce", in Unix seconds. */
function timeOf(text: string, now: Date): number {
  const [, count = '0', unit = ''] = /^(\d+) (\S+)/.exec(text) ?? []
  if (unitSeconds[unit]) return Math.floor(now.getTime() / 1000) - Number(count) * unitSeconds[unit]
  const [, weekday = '', hour, minute] = /hét (\S+) (\d+):(\d+)$/.exec(text) ?? []
  const daysSinceMonday = (now.getDay() + 6) % 7
  const at = new Date(now)
  at.setDate(now.getDate() - daysSinceMonday - Number(count) * 7 + weekdays.indexOf(weekday))
  at.setHours(Number(hour), Number(minute), 0, 0)
  return Math.floor(at.getTime() / 1000)
}
