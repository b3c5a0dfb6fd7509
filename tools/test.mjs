// `npm test`: types, lint, format, then every test in a real Chromium. Arguments go to the test runner.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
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
for (const args of runs) failed = run('vitest', ['run', ...args]) !== 0 || failed
process.exit(failed ? 1 : 0)

function run(program, args) {
  const { status } = spawnSync(join(root, 'node_modules/.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  return status ?? 1
}
