/**
 * Every request to the site goes through here: `api` for records, `apiForm` for forms with files. Both answer
 * always and never throw: what went wrong is a code in `err`. What answers mean for deliveries, the realtime channel
 * and the session is handed on; what they mean for the caller is the caller's business.
 */
import { clamp } from '../clamp.ts'
import { inTime } from '../clock.ts'
import { isReadable } from '../device/stored-file.ts'
import { subjectFollowers } from '../followers.ts'
import { guard } from '../guard.ts'
import { kvdQxPrivateRequestPending } from '../model/friend-gate.ts'
import type { ApiResult } from '../records.ts'
import { isRecord, parseJson, trimmed } from '../text.ts'
import { accountChanged, fileUnread, sessionEndings } from './api-failures.ts'
import { addressOf, type ApiRequest, describeRequest, fresh, headersFor, senderTexts } from './api-request.ts'
import { kvdQxNetMark, kvdQxScheduleConnectivityProbeV537, kvdQxUploadShouldSuppressOfflineV840 } from './network.ts'
import { changeBegins } from './own-changes.ts'
import { kvdQxObserveReadLatencyV709, kvdQxReadTimeoutV709 } from './read-speed.ts'
import { kvdQxRtAfterApi } from './realtime-after-api.ts'
import { kvdQxHandleSessionExpired } from './session-end.ts'
import { kvdQxLoadStateSoon } from './state-refresh.ts'
import { uploadBegins, uploadEnds, uploadRuns } from './uploads-running.ts'

const writeTimeoutMs = 15_000
const formTimeoutMs = 20_000

/** Called when a request starts; what it returns is given the answer. */
export type AnswerFollower = (request: ApiRequest) => (answer: ApiResult) => void

const requests = subjectFollowers<AnswerFollower>()
/** Has answers of `api` followed, in the given order. */
export const onAnswer = requests.add

const runningReads = new Set<AbortController>()

/**
 * Asks the site. The action may carry a query ("messages&conversation_id=7"), the payload is the body of a POST.
 * Name the fields that the answer is known to bring: `api<{ messages: Message[] }>(…)`.
 */
export function api<Fields = unknown>(
  action: string,
  payload?: Record<string, unknown>,
  method?: string,
): Promise<ApiResult & Partial<Fields>>
export async function api(action: string, payload = {}, method = 'POST'): Promise<ApiResult> {
  const request = describeRequest(action, payload, method)
  const observers = requests.tell((follow) => follow(request))
  if (kvdQxPrivateRequestPending(request.payload, request.query)) return failed('friendship_unverified')
  const abort = new AbortController()
  const changeEnds = changeBegins(request)
  try {
    const body = request.method === 'GET' ? await read(request, abort) : await write(request, abort)
    const answer = readAnswer(body)
    if (!answer) return failed('bad_json', body.slice(0, 500))
    for (const observe of observers) guard(() => observe?.(answer))
    guard(() => kvdQxRtAfterApi(request, answer))
    guard(() => endSessionIfTold(answer))
    return answer
  } catch (failure) {
    if (/abort/i.test(String(failure))) return failed('server_timeout', messageOf(failure))
    if (!kvdQxUploadShouldSuppressOfflineV840()) kvdQxNetMark(false)
    return failed('fetch_failed', messageOf(failure))
  } finally {
    changeEnds()
  }
}

async function read(request: ApiRequest, abort: AbortController): Promise<string> {
  const startedAt = performance.now()
  const options = { ...fresh, headers: headersFor(request.name), signal: abort.signal }
  runningReads.add(abort)
  try {
    const ask = async () => (await fetch(addressOf(request), options)).text()
    const body = await inTime(kvdQxReadTimeoutV709(request.name), abort, ask)
    kvdQxObserveReadLatencyV709(performance.now() - startedAt)
    return body
  } finally {
    runningReads.delete(abort)
  }
}

function write(request: ApiRequest, abort: AbortController): Promise<string> {
  const options = {
    ...fresh,
    method: 'POST',
    headers: { ...headersFor(request.name), 'Content-Type': 'application/json' },
    body: JSON.stringify(request.payload),
    signal: abort.signal,
  }
  return inTime(writeTimeoutMs, abort, async () => (await fetch(addressOf(request), options)).text())
}

/** Sends a form, with its file if it has one. */
export function apiForm<Fields = unknown>(action: string, form: FormData): Promise<ApiResult & Partial<Fields>>
export async function apiForm(action: string, form: FormData): Promise<ApiResult> {
  const conversation = form.get('conversation_id')
  if (kvdQxPrivateRequestPending({ conversation_id: conversation })) return failed('friendship_unverified')
  // Chromium says of a file that is gone what it says of a lost network, and Firefox sends it for ever.
  const files = [...form.values()].filter((value) => value instanceof File)
  for (const file of files) if (!(await isReadable(file))) return failed(fileUnread)
  for (const [field, value] of senderTexts()) if (!form.has(field)) form.append(field, value)
  const size = sizeOf(form.get('file')) || sizeOf(form.get('avatar'))
  const abort = new AbortController()
  if (size) uploadBegins()
  try {
    const { status, body } = await upload(action, form, size ? uploadTimeoutMs(size) : formTimeoutMs, abort)
    const answer = readAnswer(body)
    if (!answer) return status === tooLarge ? failed('server_upload_limit') : failed('bad_json', body.slice(0, 500))
    const payload = Object.fromEntries(form.entries())
    guard(() => kvdQxRtAfterApi({ name: action, query: '', payload, method: 'POST' }, answer))
    return answer
  } catch (failure) {
    if (abort.signal.aborted) {
      uploadsAreSlow = true
      return failed('upload_timeout', 'A feltöltés túl sokáig nem válaszolt, megszakítottam.')
    }
    kvdQxNetMark(false)
    return failed('fetch_failed', messageOf(failure))
  } finally {
    if (size) uploadEnds()
    if (size && !uploadRuns()) kvdQxScheduleConnectivityProbeV537(120)
  }
}

/** A proxy before the site takes less than the site does, and says so on a page of its own. */
const tooLarge = 413

/** The time runs until the site begins to answer; what it says then is short. */
async function upload(action: string, form: FormData, timeoutMs: number, abort: AbortController) {
  const options = { ...fresh, method: 'POST', headers: headersFor(action), body: form, signal: abort.signal }
  const response = await inTime(timeoutMs, abort, () => fetch(formAddress(action, form), options))
  return { status: response.status, body: await inTime(formTimeoutMs, abort, () => response.text()) }
}

/** Gives up every read under way; writes and uploads go on. Answers how many there were. */
export function kvdQxAbortInflightGetsV707(): number {
  const reads = [...runningReads].filter((read) => !read.signal.aborted)
  for (const read of reads) read.abort()
  return reads.length
}

const failed = (err: string, detail?: string): ApiResult => ({ ok: false, err, ...(detail && { detail }) })

const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))

/** Only a record is an answer. A page in its place comes from a proxy, and doesn't prove that the site is there. */
function readAnswer(body: string): ApiResult | undefined {
  const answer = parseJson(body)
  if (!isRecord(answer)) return undefined
  kvdQxNetMark(true)
  // The state tells the page whose it is now.
  if (answer.err === accountChanged) kvdQxLoadStateSoon(0)
  return answer as ApiResult
}

function endSessionIfTold(answer: ApiResult): void {
  if (answer.ok || !sessionEndings.includes(answer.err ?? '')) return
  const untrusted = 'Ez az eszköz ki lett jelentkeztetve. Jelentkezz be újra, és engedélyezd mailben vagy pushban.'
  const ownText = answer.err === 'new_device_session_untrusted' ? untrusted : ''
  kvdQxHandleSessionExpired(trimmed(answer.message) || ownText)
}

const sizeOf = (entry: FormDataEntryValue | null): number => (entry instanceof Blob ? entry.size : 0)

/** An upload has run out of time. With no more of it the next attempt would end like the last, again and again. */
let uploadsAreSlow = false

/** A minute and 1 ms for every 512 bytes, or what a phone at the edge of its network needs; 90 s to 7 minutes. */
function uploadTimeoutMs(size: number): number {
  const usual = Math.ceil(size / 512) + 60_000
  return clamp(uploadsAreSlow ? Math.max(usual, size / 5) : usual, 90_000, 420_000)
}

/** The conversation stands in the address too: a body that is cut off on the way would lose it. */
function formAddress(action: string, form: FormData): string {
  const id = encodeURIComponent(trimmed(form.get('conversation_id')))
  return `?api=${encodeURIComponent(action)}${id && `&conversation_id=${id}&conv_id=${id}`}`
}
