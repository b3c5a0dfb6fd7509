/**
 * Takes in what members send. Clients send again whenever an answer was lost, also days later and from two tabs at
 * once: a message is stored once for each nonce, and a repeat gets the first answer again, whatever has changed since.
 */
import { randomBytes } from 'node:crypto'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { isOthersAlbum } from '../conversations/albums.ts'
import { channelToken } from '../conversations/channels.ts'
import { placeIn, placeOf, requireWriting, type Place } from '../conversations/conversation-access.ts'
import { hasStill } from '../conversations/message-access.ts'
import { awaitsPreview } from '../conversations/message-links.ts'
import { messageRecords } from '../conversations/message-records.ts'
import { isNonce, messageBody, oneLine } from '../conversations/message-text.ts'
import { storeMessage, type MessageDraft } from '../conversations/store-message.ts'
import { fileTypeOf, honestName } from '../files/file-types.ts'
import { keepStill } from '../files/member-files.ts'
import { pictureRatio } from '../files/picture-size.ts'
import { atMost } from '../ground/at-most.ts'
import type { Row } from '../ground/database.ts'
import { has, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { answerStory } from '../stories/story-answers.ts'
import { requireGift } from './gifts.ts'
import { sendSticker } from './stickers.ts'

export const sending: Subject = {
  actions: {
    // All in one go: nothing else runs between the look for a repeat and the storing.
    send: (site, request) => site.db.write(() => send(site, request)),
  },
}

/** In letters: every page that shows the conversation lays them out. Clients send again what comes too soon. */
const mayWrite = atMost(500_000, 10_000)

function send(site: Site, { caller, fields, files }: Request): Answer {
  const clientNonce = nonceOf(fields)
  const repeated = clientNonce && answerToRepeat(site, caller, clientNonce)
  if (repeated) return repeated

  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  answerStory(site.db, caller, place, clientNonce, fields)
  requireWriting(place)

  const body = messageBody(fields.body)
  requireGift(site, caller, body)
  if (body && !mayWrite(caller.id, body.length)) throw new Refusal('db_busy')
  const still = files.find(({ field }) => field === 'still')
  const upload = files.find((sent) => sent !== still)
  const isSticker = has(fields, 'sticker_id')
  if (!body && !upload && !isSticker) throw new Refusal('bad_request')
  const file = isSticker
    ? sendSticker(site, caller, fields)
    : upload
      ? keepFile(site, upload, int(fields, 'audio_duration'))
      : {}
  if (still && file.fileMime?.startsWith('video/')) keepStill(site, still, file.file!)
  const message = storeMessage(site, {
    conversationId: place.id,
    senderId: caller.id,
    body,
    replyTo: answeredMessage(site, place, int(fields, 'reply_to')),
    sourceDevice: fields.source_device === 'mobile' ? 'mobile' : 'web',
    clientNonce,
    ...file,
  })
  return sentAnswer(site, caller, message)
}

function nonceOf(fields: Record<string, unknown>): string {
  const nonce = text(fields, 'client_nonce')
  if (nonce && !isNonce(nonce)) throw new Refusal('bad_request')
  return nonce
}

/** Null when nobody has sent this nonce yet. On every screen a nonce stands for one row: nobody takes another's. */
function answerToRepeat(site: Site, caller: Caller, nonce: string): Answer | null {
  const { db } = site
  const message = db.get('SELECT * FROM messages WHERE client_nonce = ?', nonce)
  const senderId = message?.sender_id ?? db.get('SELECT member_id FROM spent_nonces WHERE nonce = ?', nonce)?.member_id
  if (!senderId && isOthersAlbum(db, caller.id, nonce)) throw new Refusal('bad_request')
  if (!senderId) return null
  if (senderId !== caller.id) throw new Refusal('bad_request')
  const place = message && placeIn(db, caller.id, message.conversation_id)
  if (!message || (place && !hasStill(db, place, message.id))) return { duplicate_deleted: 1 }
  const answer = place ? sentAnswer(site, caller, message) : ownWords(site, message)
  return message.deleted_at ? { ...answer, duplicate_deleted: 1 } : answer
}

/**
 * For a sender who is no longer in the conversation: what they wrote themselves, and nothing of what others have said,
 * read or liked since.
 */
const ownWords = (site: Site, message: Row): Answer => ({
  message: messageRecords(site, [{ ...message, reply_to: 0 }], { lean: true })[0],
})

const sentAnswer = (site: Site, caller: Caller, message: Row): Answer => ({
  message: messageRecords(site, [message], { reader: caller.id })[0],
  link_preview_pending: awaitsPreview(site.db, message.id) ? 1 : undefined,
  realtime_channel: channelToken(site, caller.id, message.conversation_id),
})

/** 0 for a message that is elsewhere or gone: what was written about it still goes out. */
const answeredMessage = ({ db }: Site, place: Place, id: number): number => (id && hasStill(db, place, id) ? id : 0)

const longestFileName = 200

/** Moves an upload to where it stays. A crash before the message is stored leaves a file that nobody can ask for. */
function keepFile({ settings }: Site, upload: Request['files'][number], audioDuration: number): Partial<MessageDraft> {
  const type = fileTypeOf(upload, audioDuration > 0)
  if (!type) throw new Refusal('bad_type')
  const file = `msg_${randomBytes(16).toString('hex')}.${type.extension}`
  const path = join(settings.uploadFolder, file)
  renameSync(upload.path, path)
  return {
    file,
    fileName: honestName(oneLine(upload.name, longestFileName) || 'fájl', type),
    fileMime: type.mime,
    fileSize: upload.size,
    fileRatio: type.mime.startsWith('image/') ? pictureRatio(type.extension, path) : 0,
    audioDuration: type.mime.startsWith('audio/') ? audioDuration : 0,
  }
}
