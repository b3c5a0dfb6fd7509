// `npm test`: types, lint, format, then every test in a real Chromium. Arguments go to the test runner.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join, relative } from 'node:path'
import { ensureChromium, ensurePackages, root } from './setup.mjs'

ensurePackages()
process.env.CHROMIUM = ensureChromium()

const steps = [
  ['types', 'tsc', []],
  ['lint', 'oxlint', ['--deny-warnings']],
  ['format', 'oxfmt', ['--check']],
]
let failed = false
for (const [name, program, args] of steps) {
  console.log(`— ${name}`)
  failed = run(program, args) !== 0 || failed
}
if (failed) process.exit(1)

const { build } = await import('./build.mjs')
await build()
console.log('— tests')
// One after the other, and few members at a time: each of them is a whole browser.
const chosen = process.argv.slice(2)
const runs = chosen.length ? [chosen] : [['--project=client'], ['--project=site', '--maxWorkers=4']]
const results = join(root, 'node_modules/.cache/test-results.json')
const failures = []
for (const args of runs) {
  rmSync(results, { force: true })
  const reports = ['--reporter=default', '--reporter=json', `--outputFile.json=${results}`]
  failed = run('vitest', ['run', ...reports, ...args]) !== 0 || failed
  failures.push(...failuresIn(results))
}
// Once more at the end, where they are looked for when only the last lines of a long run are kept.
if (failures.length) console.log(`\n— failed\n${failures.join('\n')}`)
process.exit(failed ? 1 : 0)

function failuresIn(file) {
  if (!existsSync(file)) return []
  return JSON.parse(readFileSync(file, 'utf8')).testResults.flatMap(({ name, message, assertionResults }) => {
    const tests = assertionResults.filter(({ status }) => status === 'failed')
    const told = tests.map(({ fullName, failureMessages }) => `${fullName}\n${failureMessages.join('\n')}`)
    return [...told, ...(message ? [message] : [])].map((text) => `${relative(root, name)}: ${text}`)
  })
}

function run(program, args) {
  const { status } = spawnSync(join(root, 'node_modules/.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  return status ?? 1
}
