/**
 * The shape of the server. Each subject (members, messages, friends …) is one file that brings its tables, its
 * actions and its share of the member's state; `subjects.ts` names them all. To add a subject, add a file there.
 */
import type { Row } from './database.ts'
import type { Caller, Site } from './site.ts'

export interface Request {
  caller: Caller
  /** The fields of a query, a JSON body or a form. Never trust one: read them with fields.ts. */
  fields: Record<string, unknown>
  /** Files of a form, already written to a temporary place and deleted after the answer: rename what is kept. */
  files: Upload[]
  /** The client's script asks. A link, which may stand on any page, can't say so. */
  fromClient: boolean
  /** The page was on screen when it asked. */
  visible: boolean
  /** When the page opened the conversation that it shows, in Unix seconds; 0 when that is not known. */
  openedAt: number
  header(name: string): string
}

export interface Upload {
  field: string
  path: string
  name: string
  mime: string
  size: number
}

export type Answer = Record<string, unknown>

/** A file in place of a record. */
export class StoredFile {
  constructor(
    readonly folder: string,
    readonly name: string,
    /** The media type, and whatever other headers this file needs. Byte ranges and `nosniff` come by themselves. */
    readonly headers: Record<string, string>,
  ) {}
}

export type Action = (site: Site, request: Request) => Answer | StoredFile | Promise<Answer | StoredFile>

export interface Subject {
  /** Statements that run once each, in order. Never change one that has landed: add the next. */
  migrations?: string[]
  /** What the client asks by POST, by the name in `?api=`. Every action needs a signed-in member. */
  actions?: Record<string, Action>
  /** What it asks by GET. A link on a foreign page can do the same: without `fromClient` nothing may change. */
  reads?: Record<string, Action>
  /** Files of members, by the beginning of their address; `name` is the rest of it, the query stands in the fields. */
  files?: Record<string, (site: Site, request: Request, name: string) => StoredFile | Promise<StoredFile>>
  /** The fields that this subject adds to a member's full state, and with it to its fingerprint. */
  state?(site: Site, member: Row, caller: Caller): Answer
  /** Adds to a full state what changes all the time and has requests of its own: it leaves the fingerprint alone. */
  passing?(site: Site, caller: Caller, state: Answer): void
  /** Runs when the server starts, after all migrations. */
  start?(site: Site): void
}
