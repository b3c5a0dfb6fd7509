// What members ask of a site, without a browser, and how long others wait meanwhile.
import { get } from 'node:http'
import { gunzipSync } from 'node:zlib'
import { WebSocket } from 'ws'

/**
 * `sessions`: cookies by member. `ask` answers the record and how many bytes came over the line, `send` posts.
 */
export function askersOf({ sessions }, address) {
  const headersOf = (member, visible = true) => ({
    Cookie: `pelorix_session=${sessions[member]}`,
    Origin: address,
    'X-KVD-Client-Visible': visible ? '1' : '0',
  })
  const ask = (member, action, fields = {}, { visible } = {}) =>
    new Promise((resolve, reject) => {
      const query = new URLSearchParams({ api: action, ...fields })
      const headers = { ...headersOf(member, visible), 'Accept-Encoding': 'gzip' }
      get(`${address}/chat/?${query}`, { headers }, async (response) => {
        const chunks = []
        for await (const chunk of response) chunks.push(chunk)
        const body = Buffer.concat(chunks)
        const text = response.headers['content-encoding'] ? gunzipSync(body) : body
        resolve({ answer: JSON.parse(text), bytes: body.length, length: text.length })
      }).on('error', reject)
    })
  const send = async (member, action, fields) => {
    const response = await fetch(`${address}/chat/?api=${action}`, {
      method: 'POST',
      headers: { ...headersOf(member), 'Content-Type': 'application/json' },
      body: JSON.stringify(fields),
    })
    return response.json()
  }
  const listen = (member) =>
    new WebSocket(`${address.replace('http', 'ws')}/chat/realtime`, { headers: headersOf(member) })
  return { ask, send, listen }
}

/** The longest wait of somebody else, in ms, while `work` runs and for a moment afterwards. */
export async function heldBy({ address }, work, afterMs = 300) {
  let longest = 0
  const over = new AbortController()
  const watching = (async () => {
    while (!over.signal.aborted) {
      const start = performance.now()
      await (await fetch(`${address}/chat/?api=ping`)).text()
      longest = Math.max(longest, performance.now() - start)
    }
  })()
  const result = await work()
  await new Promise((resolve) => setTimeout(resolve, afterMs))
  over.abort()
  await watching
  return { held: longest, result }
}
