/** What a web page says about itself for others to show: title, description and picture. */
import { oneLine } from '../conversations/message-text.ts'

interface PageSummary {
  title: string
  description: string
  /** Its picture's whole address; '' for none. */
  picture: string
}

/** A page may be made of nothing else, and a title of half a million letters. */
const mostTags = 300
const longestWords = 4000

export function summaryOf({ url, type, bytes }: { url: string; type: string; bytes: Buffer }): PageSummary {
  const page = decodePage(type, bytes)
  const said = new Map<string, string>()
  // Neither pattern looks past the next "<": a page made of beginnings would keep the server busy for minutes.
  let tags = 0
  for (const [tag] of page.matchAll(/<meta\s[^<>]*>/gi)) {
    if (++tags > mostTags) break
    const name = (attribute(tag, 'property') || attribute(tag, 'name')).toLowerCase()
    const content = attribute(tag, 'content').trim()
    if (name && content && !said.has(name)) said.set(name, content)
  }
  const first = (...names: string[]) => names.map((name) => said.get(name)).find(Boolean) ?? ''
  const title = first('og:title', 'twitter:title') || withoutEntities(/<title[^<>]*>([^<]*)/i.exec(page)?.[1] ?? '')
  const picture = first('og:image:secure_url', 'og:image', 'og:image:url', 'twitter:image', 'twitter:image:src')
  return {
    title: oneLine(title, 200),
    description: oneLine(first('og:description', 'description', 'twitter:description'), 400),
    picture: picture && URL.canParse(picture, url) ? new URL(picture, url).href : '',
  }
}

/** Older pages name their letters in the header or in their first lines. */
function decodePage(type: string, bytes: Buffer): string {
  const named = /charset=["']?([\w-]+)/i
  const letters = (named.exec(type) ?? named.exec(bytes.toString('latin1', 0, 2048)))?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(letters).decode(bytes)
  } catch {
    return bytes.toString('utf8')
  }
}

function attribute(tag: string, name: string): string {
  const [, , quoted, bare] = new RegExp(`\\s${name}\\s*=\\s*(?:(["'])(.*?)\\1|([^\\s"'>]+))`, 'is').exec(tag) ?? []
  return withoutEntities(quoted ?? bare ?? '')
}

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', ndash: '–', hellip: '…' }
const marks: Record<string, string> = { acute: '\u0301', uml: '\u0308', dblac: '\u030b' }

function withoutEntities(text: string): string {
  return text
    .slice(0, longestWords)
    .replace(/&#(x[\da-f]{1,6}|\d{1,7});/gi, (_, code: string) => letterOf(Number(code.replace(/^x/i, '0x'))))
    .replace(/&([a-z])(acute|uml|dblac);/gi, (_, letter: string, mark: string) =>
      (letter + marks[mark.toLowerCase()]).normalize('NFC'),
    )
    .replace(/&(lt|gt|quot|apos|nbsp|ndash|hellip);/g, (_, name: string) => entities[name]!)
    .replace(/&amp;/g, '&')
}

const letterOf = (code: number): string => (code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '')
