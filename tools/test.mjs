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
/** By how their tests ended. One that has passed but tells of failures needed its second try. */
const failures = { failed: [], passed: [] }
for (const args of runs) {
  rmSync(results, { force: true })
  const reports = ['--reporter=default', '--reporter=json', `--outputFile.json=${results}`]
  failed = run('vitest', ['run', ...reports, ...args]) !== 0 || failed
  collectFailures(results)
}
// Once more at the end, where they are looked for when only the last lines of a long run are kept.
tell("needed a second try (members' devices are slower than this one)", failures.passed)
tell('failed', failures.failed)
process.exit(failed ? 1 : 0)

function tell(what, tests) {
  if (tests.length) console.log(`\n— ${what}\n${tests.join('\n')}`)
}

function collectFailures(file) {
  if (!existsSync(file)) return
  const inRunner = /\n.*\/node_modules\/.*|\n *at new Promise.*/g
  for (const { name, message, assertionResults } of JSON.parse(readFileSync(file, 'utf8')).testResults) {
    const place = relative(root, name)
    if (message) failures.failed.push(`${place}: ${message}`)
    for (const { status, fullName, failureMessages } of assertionResults) {
      if (failureMessages.length)
        failures[status]?.push(`${place}: ${fullName}\n${failureMessages.join('\n').replaceAll(inRunner, '')}`)
    }
  }
}

function run(program, args) {
  const { status } = spawnSync(join(root, 'node_modules/.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  return status ?? 1
}
