/**
 * Small questions beside the transport: their failure says nothing about the network or the session. Each comes again
 * soon.
 */
import { inTime } from '../clock.ts'
import type { ApiResult } from '../records.ts'
import { isRecord, parseJson } from '../text.ts'
import { fresh } from './api-request.ts'

interface Options {
  headers?: Record<string, string>
  abort?: AbortController
}

/** Undefined when nothing useful came in time. */
export async function askBriefly(
  query: string,
  limitMs: number,
  { headers, abort = new AbortController() }: Options = {},
): Promise<ApiResult | undefined> {
  const options = { ...fresh, headers: { ...fresh.headers, ...headers }, signal: abort.signal }
  const ask = async () => (await fetch(`?api=${query}&_=${Date.now()}`, options)).text()
  const answer = parseJson(await inTime(limitMs, abort, ask).catch(() => ''))
  return isRecord(answer) && answer.ok ? (answer as ApiResult) : undefined
}
