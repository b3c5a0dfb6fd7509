/**
 * Makes the preview of one web page and keeps its picture here, so that members' browsers ask no foreign site before
 * somebody follows the link.
 */
import { createHash, randomUUID } from 'node:crypto'
import { rmSync, statSync } from 'node:fs'
import { opendir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { unescape } from 'node:querystring'
import { setTimeout as wait } from 'node:timers/promises'
import { youtubeFilm } from '../../../src/core/model/youtube.ts'
import { oneLine } from '../conversations/message-text.ts'
import { forgetCameraNotes } from '../files/camera-notes.ts'
import { isCostly } from '../files/costly-pictures.ts'
import { hasRoomForFiles, mayKeepPreview } from '../files/disk-room.ts'
import { plainPictures, typeByBytes } from '../files/file-types.ts'
import { fewAtOnce } from '../ground/few-at-once.ts'
import { Refusal } from '../ground/refusal.ts'
import { guarded } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'
import { StoredFile } from '../ground/subject.ts'
import { fetchForeign, NothingThere, type ForeignFile } from './foreign-web.ts'
import { summaryOf } from './page-summary.ts'

export interface Preview {
  title: string
  description: string
  site: string
  /** On this site; '' for none. */
  image: string
}

export const pictureAddress = '/chat/pelorix_db/link_previews/'

const keptMs = 10 * 60_000
const mostKept = 300
/** Clients give up after nine seconds. */
const patienceMs = 7000
/** The rest is for the page. */
const longestWaitMs = 5000
/** A message names a few links, an opened conversation some ten. */
const fewPreviews = fewAtOnce({ atOnce: 6, ofOne: 2, waitingOfOne: 20, waiting: 1000 })

/** Whoever opens a conversation asks for the same pages again. */
const previews = new Map<string, { at: number; preview: Promise<Preview> }>()

/** `memberId`: who wants to know. Refused while there is no time for it, which says nothing of the page. */
export function previewOf(site: Site, memberId: number, url: string): Promise<Preview> {
  for (const [old, { at }] of previews) {
    if (Date.now() - at < keptMs && previews.size < mostKept) break
    previews.delete(old)
  }
  const known = previews.get(url)?.preview
  if (known) return known
  const signal = AbortSignal.timeout(patienceMs)
  let isAsked = false
  const build = () => {
    isAsked = true
    return buildPreview(site, url, signal)
  }
  const preview = fewPreviews(memberId, build, AbortSignal.timeout(longestWaitMs)).catch((failure) => {
    throw isAsked ? failure : new Refusal('db_busy')
  })
  previews.set(url, { at: Date.now(), preview })
  preview.catch((failure) => {
    if (!(failure instanceof NothingThere)) previews.delete(url)
  })
  return preview
}

async function buildPreview(site: Site, url: string, signal: AbortSignal): Promise<Preview> {
  if (!URL.canParse(url)) throw new NothingThere()
  const film = youtubeFilm(new URL(url))
  const types = ['text/html', 'application/xhtml', 'application/pdf', 'image/']
  const found = await fetchForeign(url, types, signal).catch((failure) => {
    // The portal often asks machines for more than they can give, but a film's picture has an address of its own.
    if (film) return null
    throw failure
  })
  // Neither what the page calls itself nor where it led us: it could send us to a bank, and members elsewhere.
  const host = new URL(url).hostname.replace(/^www\./, '')
  if (found && !found.type.includes('html')) {
    const title = oneLine(unescape(basename(new URL(found.url).pathname)), 200) || host
    return { title, description: '', site: host, image: await keepPicture(site, found) }
  }
  const { title = '', description = '', picture = '' } = found ? summaryOf(found) : {}
  const image = await keptPicture(site, film ? `https://i.ytimg.com/vi/${film}/hqdefault.jpg` : picture, signal)
  if (!title && !image) throw new NothingThere()
  return { title, description, site: host, image }
}

async function keptPicture(site: Site, address: string, signal: AbortSignal): Promise<string> {
  if (!address) return ''
  const kept = fetchForeign(address, ['image/'], signal).then((file) => keepPicture(site, file))
  return kept.catch(() => '')
}

/** Answers its address; '' for what is no picture that browsers show. The same picture is kept once. */
async function keepPicture({ settings }: Site, { bytes, isWhole }: ForeignFile): Promise<string> {
  const type = typeByBytes(bytes)
  if (!isWhole || !type || !plainPictures.includes(type)) return ''
  if (!mayKeepPreview(bytes.length) || !(await hasRoomForFiles(settings.previewFolder))) return ''
  const name = `${createHash('sha256').update(bytes).digest('hex').slice(0, 40)}.${type.extension}`
  const written = join(settings.temporaryFolder, randomUUID())
  await writeFile(written, bytes, { mode: 0o600, flush: true })
  forgetCameraNotes(written)
  if (isCostly(type.extension, written)) {
    await rm(written)
    return ''
  }
  await rename(written, join(settings.previewFolder, name))
  return pictureAddress + name
}

/** Of new ones the message may be on its way, and pages show some that no message names. */
const keptUnnamedMs = 86_400_000
const betweenFilesMs = 20
const betweenRoundsMs = 3_600_000

/** Whatever no message names any more. One picture may belong to many, so it can't go with any of them. */
export async function removeUnnamed({ db, settings }: Site): Promise<never> {
  for (;;) {
    for await (const { name } of await opendir(settings.previewFolder)) {
      await wait(betweenFilesMs, undefined, { ref: false })
      const path = join(settings.previewFolder, name)
      guarded('link previews', () => {
        const isNamed = db.get(
          `SELECT 1 FROM messages WHERE link_image = ? AND link_image <> ''`,
          pictureAddress + name,
        )
        if (!isNamed && Date.now() - statSync(path).mtimeMs > keptUnnamedMs) rmSync(path)
      })()
    }
    await wait(betweenRoundsMs, undefined, { ref: false })
  }
}

export function storedPicture({ settings }: Site, name: string): StoredFile {
  const type = plainPictures.find(({ extension }) => name.endsWith(`.${extension}`))
  if (!type || !/^[\da-f]{40}\.\w+$/.test(name)) throw new Refusal('not_found')
  return new StoredFile(settings.previewFolder, name, {
    'Content-Type': type.mime,
    'Cache-Control': 'private, max-age=31536000, immutable',
    'Content-Security-Policy': `default-src 'none'; sandbox`,
  })
}
