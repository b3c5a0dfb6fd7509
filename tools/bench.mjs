// `npm run bench`: what the chat needs on a phone four times slower than this machine, beside what the browser alone
// needs to show the same, and beside what members would have elsewhere; and what holds up the site. Names of rooms as
// arguments run only those:
//   node tools/bench.mjs list history
import { join } from 'node:path'
import { ensureChromium, ensurePackages, root } from './setup.mjs'

ensurePackages()
const chromium = ensureChromium()
const { openSite } = await import('./bench/site.mjs')
const { listRows } = await import('./bench/list.mjs')
const { conversationRows } = await import('./bench/conversation.mjs')
const { historyRows } = await import('./bench/history.mjs')
const { growthRows } = await import('./bench/growth.mjs')
const { stillnessRows } = await import('./bench/stillness.mjs')
const { fullHouseRows } = await import('./bench/full-house.mjs')

const rooms = {
  list: listRows,
  conversation: conversationRows,
  history: historyRows,
  growth: growthRows,
  stillness: stillnessRows,
  'full-house': fullHouseRows,
}
const wanted = process.argv.slice(2)
const times = Number(process.env.BENCH_TIMES || 9)

const columns = [
  { title: `Medians of ${times} runs`, width: -58 },
  { title: 'needs', width: 22 },
  { title: 'compared with', width: 22 },
  { title: 'ratio', width: 6 },
  { title: 'goal', width: 18 },
  { title: '', width: -7 },
]

const buildFolder = process.env.CHAT_BUILD || join(root, 'build')
if (!process.env.CHAT_BUILD) await (await import('./build.mjs')).build()
const site = await openSite(buildFolder, chromium)
printLine(columns.map(({ title }) => title))
for (const [name, rowsOf] of Object.entries(rooms)) {
  if (wanted.length && !wanted.includes(name)) continue
  for await (const row of rowsOf(site, times)) printRow(row)
}
await site.close()

/** A goal beside a floor is a ratio to it. */
function printRow({ what, unit = ' ms', needs, floor, goal, elsewhere }) {
  const ratio = floor && median(needs) / median(floor)
  const limit = `${floor ? '× ' : ''}${goal}${floor ? '' : unit}${elsewhere ? ' elsewhere' : ''}`
  printLine([
    what,
    amount(needs, unit),
    floor ? amount(floor, unit) : '',
    ratio ? `× ${ratio.toFixed(1)}` : '',
    goal === undefined ? '' : limit,
    goal === undefined ? '' : (ratio ?? median(needs)) <= goal ? 'met' : 'not met',
  ])
}

function printLine(cells) {
  const padded = cells.map((cell, at) => {
    const { width } = columns[at]
    return width < 0 ? cell.padEnd(-width) : cell.padStart(width)
  })
  console.log(padded.join('  ').trimEnd())
}

/** With its quartiles when they lie far apart. */
function amount(samples, unit) {
  const [low, middle, high] = [0.25, 0.5, 0.75].map((part) => quantile(samples, part))
  const digits = Number.isInteger(middle) || middle >= 100 ? 0 : 1
  const spread = high - low > middle / 4 ? ` (${low.toFixed(digits)}–${high.toFixed(digits)})` : ''
  return `${middle.toFixed(digits)}${unit}${spread}`
}

function median(samples) {
  return quantile(samples, 0.5)
}

function quantile(samples, part) {
  const sorted = samples.toSorted((one, other) => one - other)
  return sorted[Math.round((sorted.length - 1) * part)]
}
