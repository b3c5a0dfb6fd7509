/**
 * Fetches pages and pictures of other sites. The address is looked up here, judged, and then connected to as it is, so
 * that no second look-up can lead elsewhere; each redirect begins anew.
 */
import dns from 'node:dns/promises'
import http from 'node:http'
import https from 'node:https'
import net from 'node:net'
import tls from 'node:tls'
import { isPublicAddress } from './public-address.ts'

export interface ForeignFile {
  /** Where it was found in the end. */
  url: string
  /** The Content-Type as sent. */
  type: string
  bytes: Buffer
  /** Longer ones are cut off. */
  isWhole: boolean
}

/** The other site, not the network, is why there is nothing: asking again would change nothing. */
export class NothingThere extends Error {}

const mostBytes = 3 * 1024 * 1024
const mostRedirects = 5

/** `types`: what the answer's Content-Type may begin with. The signal ends all of it. */
export async function fetchForeign(address: string, types: string[], signal: AbortSignal): Promise<ForeignFile> {
  let url = address
  for (let redirects = 0; redirects <= mostRedirects; redirects++) {
    const answer = await ask(new URL(url), signal)
    const { statusCode: status = 0, headers } = answer
    if (status >= 300 && status < 400 && headers.location && URL.canParse(headers.location, url)) {
      answer.destroy()
      url = new URL(headers.location, url).href
      continue
    }
    try {
      if (status >= 500 || status === 429) throw new Error(`Status ${status}`)
      const type = String(headers['content-type'] ?? '').toLowerCase()
      if (status !== 200 || !types.some((begin) => type.startsWith(begin))) throw new NothingThere()
      const bytes = await read(answer)
      return { url, type, bytes, isWhole: bytes.length <= mostBytes }
    } finally {
      answer.destroy()
    }
  }
  throw new NothingThere()
}

async function ask(url: URL, signal: AbortSignal): Promise<http.IncomingMessage> {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new NothingThere()
  const isSecure = url.protocol === 'https:'
  const name = url.hostname.replace(/^\[|\]$/g, '')
  const host = await publicAddressOf(name)
  const port = Number(url.port) || (isSecure ? 443 : 80)
  const createConnection = () =>
    isSecure ? tls.connect({ host, port, servername: net.isIP(name) ? '' : name }) : net.connect({ host, port })
  const headers = { 'User-Agent': 'Mozilla/5.0 (compatible; LinkPreview/1.0)', 'Accept-Encoding': 'identity' }
  return new Promise((resolve, reject) => {
    ;(isSecure ? https : http).get(url, { createConnection, headers, signal }, resolve).on('error', reject)
  })
}

async function publicAddressOf(name: string): Promise<string> {
  const found = net.isIP(name) ? [{ address: name }] : await dns.lookup(name, { all: true, order: 'ipv4first' })
  const address = found.map(({ address }) => address).find(isPublicAddress)
  if (!address) throw new NothingThere()
  return address
}

async function read(answer: http.IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    length += chunk.length
    if (length > mostBytes) break
  }
  return Buffer.concat(chunks)
}
