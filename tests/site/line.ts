/**
 * The line between one browser and the site, with the troubles of a real one. Each browser has an address of its own
 * for the site.
 */
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

export interface Line {
  address: string
  /** Ends every connection and takes no new one. */
  cut(): void
  /** What the browser sends still arrives at the site; the answers come when the line is mended, or never. */
  holdAnswers(): void
  /** Whoever lends the line answers in the site's place, as hotels do until the guest has paid. */
  answerWithRubbish(): void
  /** The connections that there are fall silent for good, as after a change of network. New ones work. */
  strand(): void
  /** Photos of conversations begin to arrive, and get no further. */
  stallPhotos(): void
  /** The addresses of all that were asked for. */
  photos: string[]
  mend(): void
  close(): void
}

const rubbish = 'HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nConnection: close\r\n\r\n<h1>Welcome, dear guest!</h1>'
/** Of an answer, in bytes: enough to tell that it is a photo. */
const beginning = 2000

export async function layLine(site: string): Promise<Line> {
  const { hostname, port } = new URL(site)
  const connections = new Set<{ near: Socket; far: Socket }>()
  const photos: string[] = []
  let state: 'whole' | 'cut' | 'held' | 'foreign' | 'slow' = 'whole'

  const server = createServer((near) => {
    if (state === 'cut') return near.destroy()
    if (state === 'foreign') return near.on('error', () => {}).once('data', () => near.end(rubbish))
    const connection = { near, far: connect(Number(port), hostname) }
    const { far } = connection
    connections.add(connection)
    const end = () => {
      connections.delete(connection)
      near.destroy()
      far.destroy()
    }
    for (const side of [near, far]) side.on('error', end).on('close', end)
    near.pipe(far)
    let photo: string | undefined
    near.on('data', (request) => {
      photo = /^GET (\/chat\/pelorix_db\/uploads\/\S+)/.exec(request.toString('latin1'))?.[1]
      if (photo) photos.push(photo)
    })
    far.on('data', (data) => {
      if (!photo || state !== 'slow') return near.write(data)
      near.write(data.subarray(0, beginning))
      far.pause()
      far.unshift(data.subarray(beginning))
    })
    if (state === 'held') far.pause()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  const hangUp = () => {
    for (const { near } of connections) near.destroy()
  }
  return {
    photos,
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    cut() {
      state = 'cut'
      hangUp()
    },
    answerWithRubbish() {
      state = 'foreign'
      hangUp()
    },
    strand() {
      for (const connection of connections) {
        connection.near.unpipe().pause()
        connection.far.removeAllListeners('data')
      }
    },
    stallPhotos() {
      state = 'slow'
    },
    holdAnswers() {
      state = 'held'
      for (const { far } of connections) far.pause()
    },
    mend() {
      state = 'whole'
      for (const { far } of connections) far.resume()
    },
    close() {
      hangUp()
      server.close()
    },
  }
}
