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
process.exit(run('vitest', ['run', ...process.argv.slice(2)]))

function run(program, args) {
  const { status } = spawnSync(join(root, 'node_modules/.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  return status ?? 1
}
