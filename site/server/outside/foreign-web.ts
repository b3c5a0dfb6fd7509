/**
 * Fetches pages and pictures of other sites. The address is looked up here, judged, and then connected to as it is, so
 * that no second look-up can lead elsewhere; each redirect begins anew.
 */
import dns from 'node:dns/promises'
import http from 'node:http'
import https from 'node:https'
import net from 'node:net'
import { networkInterfaces } from 'node:os'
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
/** What a page says about itself stands at its beginning. */
const mostPageBytes = 512 * 1024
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
      const most = type.includes('html') ? mostPageBytes : mostBytes
      const bytes = await read(answer, most)
      return { url, type, bytes: bytes.subarray(0, most), isWhole: bytes.length <= most }
    } finally {
      answer.destroy()
    }
  }
  throw new NothingThere()
}

async function ask(url: URL, signal: AbortSignal): Promise<http.IncomingMessage> {
  const createConnection = await connectorTo(url)
  const headers = { 'User-Agent': 'Mozilla/5.0 (compatible; LinkPreview/1.0)', 'Accept-Encoding': 'identity' }
  return new Promise((resolve, reject) => {
    const { get } = url.protocol === 'https:' ? https : http
    get(url, { createConnection, headers, signal }, resolve).on('error', reject)
  })
}

/** For a request to a public address; `NothingThere` for any other. */
export async function connectorTo(url: URL): Promise<() => net.Socket> {
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new NothingThere()
  // Behind any other port is no page for everybody, but perhaps a service that takes the request for an order.
  if (!['', '80', '443'].includes(url.port)) throw new NothingThere()
  const isSecure = url.protocol === 'https:'
  const name = url.hostname.replace(/^\[|\]$/g, '')
  const host = await publicAddressOf(name)
  const port = Number(url.port) || (isSecure ? 443 : 80)
  return () =>
    isSecure ? tls.connect({ host, port, servername: net.isIP(name) ? '' : name }) : net.connect({ host, port })
}

async function publicAddressOf(name: string): Promise<string> {
  // Services of this machine may trust whoever comes from it, also by its public address.
  const own = new Set(Object.values(networkInterfaces()).flatMap((list) => list?.map(({ address }) => address)))
  const found = net.isIP(name) ? [name] : await addressesOf(name)
  const address = found.find((one) => isPublicAddress(one) && !own.has(one))
  if (!address) throw new NothingThere()
  return address
}

/** The system's own look-up does two at a time: links to names that nobody answers for would hold up all pushes. */
async function addressesOf(name: string): Promise<string[]> {
  // A new one knows which servers the network has now.
  const resolver = new dns.Resolver({ timeout: 1500, tries: 2 })
  try {
    return await resolver.resolve4(name)
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== dns.NODATA) throw failure
    return resolver.resolve6(name)
  }
}

/** A little more than `most` tells that there is more. */
async function read(answer: http.IncomingMessage, most: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    length += chunk.length
    if (length > most) break
  }
  return Buffer.concat(chunks)
}
