// `npm run bench`: what the chat needs on a phone four times slower than this machine, beside what the browser alone
// needs for the same. Names of rooms as arguments run only those: node tools/bench.mjs list
import { join } from 'node:path'
import { ensureChromium, ensurePackages, root } from './setup.mjs'

ensurePackages()
const chromium = ensureChromium()
const [{ build }, { openSite }, { listRows }, { conversationRows }, { historyRows }] = await Promise.all([
  import('./build.mjs'),
  import('./bench/site.mjs'),
  import('./bench/list.mjs'),
  import('./bench/conversation.mjs'),
  import('./bench/history.mjs'),
])

const rooms = { list: listRows, conversation: conversationRows, history: historyRows }
const wanted = process.argv.slice(2)
const times = Number(process.env.BENCH_TIMES || 9)

const buildFolder = process.env.CHAT_BUILD || join(root, 'build')
if (!process.env.CHAT_BUILD) await build()
const site = await openSite(buildFolder, chromium)
for (const [name, rowsOf] of Object.entries(rooms)) {
  if (wanted.length && !wanted.includes(name)) continue
  for await (const row of rowsOf(site, times)) print(row)
}
await site.close()

function print({ what, unit = ' ms', needs, floor, goal, elsewhere }) {
  const own = median(needs)
  const ratio = floor && own / median(floor)
  const cells = [
    what.padEnd(60),
    amount(needs, unit).padStart(22),
    (floor ? amount(floor, unit) : '').padStart(22),
    (floor ? `× ${ratio.toFixed(1)}` : '').padStart(8),
    goal === undefined
      ? ''
      : `${floor ? '× ' : ''}${goal}${floor ? '' : unit}${elsewhere ? ' elsewhere' : ''}`.padStart(18),
    goal === undefined ? '' : (ratio ?? own) <= goal ? 'met' : 'not met',
  ]
  console.log(cells.join('  '))
}

/** With its spread when that is wide. */
function amount(samples, unit) {
  const [low, middle, high] = [0.25, 0.5, 0.75].map((part) => quantile(samples, part))
  const digits = unit === ' ms' && middle < 100 ? 1 : 0
  const spread = high - low > middle / 4 ? ` (${low.toFixed(digits)}–${high.toFixed(digits)})` : ''
  return `${middle.toFixed(digits)}${unit}${spread}`
}

function quantile(samples, part) {
  const sorted = samples.toSorted((one, other) => one - other)
  return sorted[Math.round((sorted.length - 1) * part)]
}

function median(samples) {
  return quantile(samples, 0.5)
}
