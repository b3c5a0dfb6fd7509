// The one way of measuring: a stopwatch inside the page that knows what reached the page when, and how long the browser
// alone needs to show the same.

/** Runs in each page before its own scripts, as `window.stopwatch`. */
export function installStopwatch() {
  /** When something reached the page last, in ms of its clock: an event, a frame of the socket, an answer. */
  const at = {}
  /** The last answer to each action of the site, as text. */
  const answers = {}
  const waiting = new Map()
  const sockets = new Set()

  function note(what) {
    at[what] = performance.now()
    for (const go of waiting.get(what) ?? []) go()
    waiting.delete(what)
  }

  /** Settles when it reaches the page the next time. */
  const next = (what) => new Promise((go) => waiting.set(what, [...(waiting.get(what) ?? []), go]))

  addEventListener('click', () => note('click'), true)
  // The last to hear of it.
  addEventListener('click', () => note('done click'))
  const noteKey = () => {
    note('keydown')
    requestAnimationFrame(() => {
      note('frame keydown')
      afterTask(() => note('done keydown'))
    })
  }
  addEventListener('keydown', noteKey, true)
  addEventListener('input', () => note('input'))

  const { fetch } = window
  window.fetch = async (address, options) => {
    const action = new URL(address, location.href).searchParams.get('api')
    note(`ask ${action}`)
    const response = await fetch(address, options)
    const text = response.text.bind(response)
    response.text = async () => {
      answers[action] = await text()
      note(`answer ${action}`)
      // Comes when the client has done all that it does at once.
      afterTask(() => note(`done ${action}`))
      return answers[action]
    }
    return response
  }

  window.WebSocket = class extends WebSocket {
    constructor(address) {
      super(address)
      sockets.add(this)
      this.addEventListener('message', ({ data }) => note(`frame ${JSON.parse(data).kind}`))
    }
  }

  /** As if the server said on the socket that something has changed. */
  function hear(kind) {
    const data = JSON.stringify({ type: 'event', kind })
    for (const socket of sockets) socket.dispatchEvent(new MessageEvent('message', { data }))
  }

  const tasks = new MessageChannel()
  const steps = []
  tasks.port1.onmessage = () => steps.shift()()

  function afterTask(step) {
    steps.push(step)
    tasks.port2.postMessage(0)
  }

  /**
   * Settles when the condition holds and the page is laid out, or, with `painted`, when the browser has drawn that too.
   * Tells the moment and what had reached the page until then; with `markup` also the log's content.
   */
  function until(holds, { painted = false, markup = false } = {}) {
    return new Promise((resolve) => {
      const finish = () => {
        document.body.getBoundingClientRect()
        const end = performance.now()
        const log = document.getElementById('kvdPelorixLog')
        resolve({ end, at: { ...at }, ...(markup && { markup: log.innerHTML }) })
      }
      const lookAfterFrame = () => requestAnimationFrame(() => afterTask(() => (holds() ? finish() : lookAfterFrame())))
      if (painted) return lookAfterFrame()
      const look = () => {
        if (!holds()) return
        observer.disconnect()
        finish()
      }
      const observer = new MutationObserver(look)
      observer.observe(document, { subtree: true, childList: true, characterData: true })
      look()
    })
  }

  /** The end of the element lies within the log's view. */
  function isInView(selector) {
    const log = document.getElementById('kvdPelorixLog').getBoundingClientRect()
    const bottom = document.querySelector(selector)?.getBoundingClientRect().bottom
    return bottom > log.top && bottom <= log.bottom
  }

  /**
   * Follows a message of the log over the frames. The answer tells how many px it has travelled on the screen since, to
   * and fro.
   */
  function follow(selector) {
    const message = document.querySelector(selector)
    let before = message.getBoundingClientRect()
    let travelled = 0
    const look = () => {
      const now = message.getBoundingClientRect()
      travelled += Math.abs(now.top - before.top) + Math.abs(now.left - before.left)
      before = now
      frame = requestAnimationFrame(() => afterTask(look))
    }
    let frame = requestAnimationFrame(() => afterTask(look))
    return () => {
      cancelAnimationFrame(frame)
      return Math.round(travelled)
    }
  }

  window.stopwatch = { at, answers, next, hear, until, isInView, follow }
}

/** Ms that the browser needs to put finished markup into an empty log and to lay it out; to parse a text before it. */
export function insertAtOnce(page, markup, text = 'null') {
  return page.evaluate(
    ([markup, text]) => {
      const log = document.getElementById('kvdPelorixLog')
      log.replaceChildren()
      document.body.getBoundingClientRect()
      const start = performance.now()
      JSON.parse(text)
      log.innerHTML = markup
      document.body.getBoundingClientRect()
      return performance.now() - start
    },
    [markup, text],
  )
}
