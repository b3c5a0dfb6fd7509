// What a fresh clone lacks: the packages, and for the tests a browser. Plain JavaScript, since nothing is installed yet.
import { execFileSync, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Installs the packages of the lock file when they are missing or older than it. */
export function ensurePackages() {
  ensureNode()
  const installed = join(root, 'node_modules/.package-lock.json')
  if (existsSync(installed) && sameVersions(installed, join(root, 'package-lock.json'))) return
  requireWriting('npm ci')
  console.log('Installing packages …')
  // Users that only run a service have no home, where npm would keep what it loads: it would remove all and then fail.
  const cache = mayWrite(homedir()) ? '' : mkdtempSync(join(tmpdir(), 'chat-packages-'))
  const npm = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    env: { ...process.env, ...(cache && { npm_config_cache: cache }) },
  })
  if (cache) rmSync(cache, { recursive: true, force: true })
  if (npm.status !== 0) process.exit(npm.status ?? 1)
}

/** Whoever starts the site as it was installed and built needs no right to write here. */
export function requireWriting(command) {
  if (mayWrite(root)) return
  console.error(`The chat has changed, and may not write here. Run this as the owner of ${root}: ${command}`)
  process.exit(1)
}

function mayWrite(folder) {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** Some packages are modules that are loaded as if they were none: older releases install them, and fail with them. */
function ensureNode() {
  if (process.features.require_module) return
  console.error(`The chat needs Node.js 20.19, 22.12 or newer; this is ${process.version}.`)
  process.exit(1)
}

function sameVersions(installed, wanted) {
  const versions = (file) => {
    const { packages } = JSON.parse(readFileSync(file, 'utf8'))
    return Object.entries(packages).filter(([path]) => path)
  }
  const have = new Map(versions(installed).map(([path, { version }]) => [path, version]))
  return versions(wanted).every(
    ([path, { version, optional }]) => have.get(path) === version || (optional && !have.has(path)),
  )
}

/** The path of a Chromium, or '' when there is none. CHROMIUM names one that lies elsewhere. */
export function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of names) if (existsSync(join(folder, name))) return join(folder, name)
  }
  const elsewhere = [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
  ]
  return elsewhere.find((path) => existsSync(path)) ?? ''
}

/** Finds a browser for the tests; on Debian, as root, installs it with a font for emoji. */
export function ensureChromium() {
  const found = findChromium()
  if (found) return found
  if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log('Installing Chromium …')
    const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
    execFileSync('apt-get', ['update', '-qq'], quiet)
    execFileSync('apt-get', ['install', '-y', '-qq', 'chromium', 'fonts-noto-color-emoji'], quiet)
    return findChromium()
  }
  console.error('The tests need Chromium: install the package "chromium", or name the program in CHROMIUM.')
  process.exit(1)
}
