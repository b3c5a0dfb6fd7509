/** The site's settings, all from the environment, and the folders that follow from them. */
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

export interface Settings {
  host: string
  port: number
  /** Holds the database, the uploads and everything else that must survive. */
  dataFolder: string
  /** Members' files under their stored names. */
  uploadFolder: string
  /** Stills of uploaded videos: the whole name of the video and ".jpg". */
  thumbFolder: string
  /** Pictures of link previews. */
  previewFolder: string
  avatarFolder: string
  /** The stickers that members have saved. */
  stickerFolder: string
  /** Files of running requests. It lies beside the others, so that keeping one is a mere renaming. */
  temporaryFolder: string
  /** Accounts made at start when they are missing, all friends of one another. */
  members: { name: string; password: string }[]
  /** What members know the site as. */
  domain: string
  /** The account that runs the site. */
  owner: string
  /** Takes mail for members as `sendmail` does; empty without one. */
  mailProgram: string
  /** An empty data folder starts with a community to look at. */
  demo: boolean
  /** Browsers can play the phone app, for trying it. */
  simulatedPhone: boolean
  /** The site's own OAuth client, with which members link their calendars; empty without one. */
  google: { id: string; secret: string }
  /** Where the build put the files that the site serves. */
  buildFolder: string
  /** Names the client files that this server delivers. */
  release: string
}

/** Told in one line to whoever starts the site. */
export class WrongSetting extends Error {}

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const buildFolder = resolve(env.CHAT_BUILD || 'build')
  const dataFolder = resolve(env.CHAT_DATA || 'data')
  const releaseFile = join(buildFolder, 'release.txt')
  return {
    host: env.HOST || '127.0.0.1',
    port: readPort(env.PORT || '8080'),
    dataFolder,
    uploadFolder: join(dataFolder, 'uploads'),
    thumbFolder: join(dataFolder, 'video_thumbs'),
    previewFolder: join(dataFolder, 'link_previews'),
    avatarFolder: join(dataFolder, 'avatars'),
    stickerFolder: join(dataFolder, 'stickers'),
    temporaryFolder: join(dataFolder, 'temporary'),
    members: readMembers(env.CHAT_MEMBERS || ''),
    domain: readDomain(env.CHAT_DOMAIN || 'pelorix.hu'),
    owner: env.CHAT_OWNER || 'Halvo',
    mailProgram: env.CHAT_MAIL || '',
    demo: env.CHAT_DEMO !== '0',
    simulatedPhone: env.CHAT_PHONE ? env.CHAT_PHONE !== '0' : env.CHAT_DEMO !== '0',
    google: { id: env.CHAT_GOOGLE_ID || '', secret: env.CHAT_GOOGLE_SECRET || '' },
    buildFolder,
    release: existsSync(releaseFile) ? readFileSync(releaseFile, 'utf8').trim() : 'chat-web-000000000000',
  }
}

function readPort(text: string): number {
  const port = Number(text)
  if (/^\d+$/.test(text) && port < 65_536) return port
  throw new WrongSetting(`A PORT egy szám 65535-ig, nem "${text}". Például: PORT=8080`)
}

function readDomain(text: string): string {
  if (/^[\p{L}\d-]+(\.[\p{L}\d-]+)*$/u.test(text)) return text
  throw new WrongSetting(`A CHAT_DOMAIN az oldal címe, "https://" nélkül, nem "${text}". Például: CHAT_DOMAIN=pelda.hu`)
}

/** "anna:titok,bence:jelszo": a password may hold colons, no commas. */
function readMembers(list: string): Settings['members'] {
  return list
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean)
    .map((entry) => {
      const colon = entry.indexOf(':')
      if (colon < 1 || colon === entry.length - 1) {
        throw new WrongSetting('A CHAT_MEMBERS alakja: "név:jelszó,név:jelszó"')
      }
      return { name: entry.slice(0, colon).trim(), password: entry.slice(colon + 1) }
    })
}
