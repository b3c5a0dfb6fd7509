// Bundles the client, the page's own modules, the service worker and the server into build/.
import * as esbuild from 'esbuild'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { requireWriting, root } from './setup.mjs'

/** The newest build that is whole. */
export const finished = join(root, 'build')

const browser = {
  bundle: true,
  minify: true,
  sourcemap: 'linked',
  target: ['chrome111', 'firefox121', 'safari16.4'],
  logLevel: 'warning',
  absWorkingDir: root,
}

const tokens = join(root, 'src/core/tokens.css')

/** Sizes, corners and layers are the same for everything: their values are written in place, and no member loads the table. */
const constantsInPlace = (css) => {
  for (const [line, name, value] of readFileSync(tokens, 'utf8').matchAll(/(--[\w-]+-(?:size|corner|layer)): (.+);/g))
    css = css.replace(line, '').replaceAll(`var(${name})`, value)
  return css
}

/** Who has set larger letters in the browser gets them: written sizes are those at its usual 16 px. */
const lettersInRem = (css) =>
  css.replace(/(font|font-size|line-height|--message-size): [^;]+/g, (sizes) =>
    sizes.replace(/([\d.]+)px/g, (_, px) => `${px / 16}rem`),
  )

/** Browsers that don't know this property yet would lay a bar over each row of chips. */
const barsHidden = (css) => css.replaceAll('scrollbar-width: none;', '$& &::-webkit-scrollbar { display: none }')

/** With forced colours the browser paints the ground of everything, so what a mask cuts out of one would vanish. */
const masksForced = (css) =>
  css.replace(/ mask: (url|var)[^;]+;/g, '$& @media (forced-colors: active) { background: CanvasText }')

const sheetsAs = (loader) => ({
  name: 'sheets',
  setup: (run) =>
    run.onLoad({ filter: /\.css$/ }, ({ path }) => ({
      contents: [constantsInPlace, barsHidden, masksForced, lettersInRem].reduce(
        (css, step) => step(css),
        readFileSync(path, 'utf8'),
      ),
      loader,
      watchFiles: [tokens],
    })),
})

const sheet = { ...browser, loader: { '.svg': 'dataurl' }, external: ['/assets/*'], plugins: [sheetsAs('css')] }

/** The story camera's own modules, which the page loads by these names. What several use lies in files beside them. */
const storyCamera = [
  'camera/camera-story',
  'camera/camera-185',
  'effects/effects-185',
  'studio/story-effects-185',
  'studio/story-studio-186',
  'studio/story-stage-186',
  'stickers/story-stickers-182',
  'text/story-text-182',
  'sound/story-mix-186',
  'sound/story-music-library-186',
  'sound/story-music-editor-186',
  'sound/story-music-clip-186',
  'sound/story-music-sticker-186',
  'studio/story-export-186',
  'studio/story-delivery-182',
]
const storyCameraFolder = 'assets/modules/story-camera-v1'

/** One entry a bundle. Scripts are classic ones: the client finds its own address by the script element. */
const bundlesIn = (out) => [
  {
    ...browser,
    format: 'esm',
    splitting: true,
    chunkNames: 'shared_[hash]',
    loader: { '.svg': 'text' },
    entryPoints: ['src/main.ts', 'src/later.ts'],
    outdir: `${out}/client`,
    plugins: [
      { name: 'scripts', setup: (run) => run.onEnd(({ errors }) => (errors.length ? null : writeClient(out))) },
    ],
  },
  { ...sheet, entryPoints: ['src/styles.css'], outfile: `${out}/assets/app.css` },
  { ...sheet, entryPoints: ['src/later.css'], outfile: `${out}/assets/later.css` },
  { ...sheet, entryPoints: ['site/page/login.css'], outfile: `${out}/assets/login.css` },
  {
    ...browser,
    format: 'iife',
    loader: { '.svg': 'text' },
    entryPoints: ['site/page/modules/main.ts'],
    outfile: `${out}/assets/page.js`,
  },
  {
    ...browser,
    format: 'iife',
    entryPoints: ['site/page/modules/profile-avatar-cropper.ts'],
    outfile: `${out}/assets/modules/profile-avatar-cropper.js`,
  },
  {
    ...browser,
    format: 'esm',
    splitting: true,
    chunkNames: 'shared-[hash]',
    loader: { '.svg': 'text' },
    entryPoints: storyCamera.map((path) => ({ in: `src/story-camera/${path}.ts`, out: basename(path) })),
    outdir: `${out}/${storyCameraFolder}`,
  },
  { ...sheet, entryPoints: ['src/story-camera/*.css'], outdir: `${out}/${storyCameraFolder}` },
  {
    ...browser,
    format: 'esm',
    entryPoints: ['site/vision/main.ts'],
    outfile: `${out}/${storyCameraFolder}/vision/vision_bundle.js`,
  },
  {
    ...browser,
    format: 'iife',
    entryPoints: ['src/story-camera/stickers/cut-out-worker.ts'],
    outfile: `${out}/assets/modules/sticker-model-4/worker.js`,
  },
  {
    ...browser,
    format: 'iife',
    entryPoints: ['src/story-camera/controls.ts'],
    outfile: `${out}/${storyCameraFolder}/controls.js`,
  },
  {
    ...browser,
    format: 'iife',
    plugins: [sheetsAs('text')],
    entryPoints: ['site/phone/phone.ts'],
    outfile: `${out}/assets/phone.js`,
  },
  { ...browser, format: 'iife', entryPoints: ['site/worker/service-worker.ts'], outfile: `${out}/worker.js` },
  { ...browser, format: 'iife', entryPoints: ['src/app-pages/main.ts'], outfile: `${out}/app-pages.js` },
  {
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    sourcemap: 'linked',
    logLevel: 'warning',
    absWorkingDir: root,
    loader: { '.svg': 'text' },
    entryPoints: ['site/server/main.ts'],
    outfile: `${out}/server.mjs`,
  },
]

/**
 * Makes the client's two classic scripts of its modules. What both use lies in app.js, which hands it to later.js in a
 * variable named after its content: scripts of different releases don't find each other, and the second does nothing.
 */
async function writeClient(out) {
  const modules = join(out, 'client')
  const later = readFileSync(join(modules, 'later.js'), 'utf8')
  const [, names, shared] = /import\s*{([^}]*)}\s*from\s*"\.\/(shared_\w+)\.js"/.exec(later)
  const offered = names.replace(/ as [\w$]+/g, '')
  const script = { ...browser, format: 'iife' }
  await esbuild.build({
    ...script,
    stdin: { contents: `import './main.js'; export {${offered}} from './${shared}.js'`, resolveDir: modules },
    globalName: shared,
    outfile: `${out}/assets/app.js`,
  })
  const fromApp = {
    name: 'from app.js',
    setup(run) {
      run.onResolve({ filter: /\/shared_/ }, () => ({ path: shared, namespace: 'app.js' }))
      run.onLoad({ filter: /./, namespace: 'app.js' }, () => ({ contents: `module.exports = ${shared}` }))
    },
  }
  const entryPoints = [join(modules, 'later.js')]
  const onlyWithApp = { banner: { js: `window.${shared}&&function(){` }, footer: { js: '}()' } }
  await esbuild.build({ ...script, ...onlyWithApp, entryPoints, plugins: [fromApp], outfile: `${out}/assets/later.js` })
}

/** Runs the networks of site/vision. Of the package's variants this one works in every browser. */
const interpreter = 'wasm/litert_wasm_compat_internal'

const copies = {
  'art/sign': 'assets/sign',
  'art/sounds': 'assets/sounds',
  'art/gifts': 'assets/gifts',
  'art/themes': 'themes',
  'art/story-camera': storyCameraFolder,
  'art/music': 'assets/music',
  'art/portraits': 'demo/portraits',
  'art/pictures': 'demo/pictures',
  [`node_modules/@litertjs/core/${interpreter}.js`]: `${storyCameraFolder}/vision/${interpreter}.js`,
  [`node_modules/@litertjs/core/${interpreter}.wasm`]: `${storyCameraFolder}/vision/${interpreter}.wasm`,
}

/** Builds beside the last build and takes its place at the end: one that fails, or ends early, leaves it as it is. */
export async function build() {
  const out = mkdtempSync(join(root, 'build-'))
  const clear = () => rmSync(out, { recursive: true, force: true })
  process.once('exit', clear)
  copyFiles(out)
  const bundles = await Promise.allSettled(bundlesIn(out).map((options) => esbuild.build(options)))
  // Its helper would take more memory than the site, for as long as that runs.
  await esbuild.stop()
  // What is wrong has been told already.
  if (bundles.some(({ status }) => status === 'rejected')) process.exit(1)
  writeRelease(out)
  writeFileSync(join(out, sourcesFile), sourcesHash())
  // Others have to read it who only run the site.
  chmodSync(out, 0o755)
  const last = `${out}-last`
  if (existsSync(finished)) renameSync(finished, last)
  renameSync(out, finished)
  rmSync(last, { recursive: true, force: true })
  process.off('exit', clear)
}

export async function ensureBuild() {
  const builtOf = join(finished, sourcesFile)
  if (existsSync(builtOf) && readFileSync(builtOf, 'utf8') === sourcesHash()) return
  requireWriting('node tools/build.mjs')
  await build()
}

/** Builds again as files are saved; `changed` gets the folder after every round that worked. */
export async function watch(changed) {
  const out = join(root, 'build-watched')
  rmSync(out, { recursive: true, force: true })
  copyFiles(out)
  let timer
  const bundles = bundlesIn(out)
  const broken = new Set(bundles)
  for (const options of bundles) {
    const afterwards = {
      name: 'afterwards',
      setup: (run) =>
        run.onEnd(({ errors }) => {
          clearTimeout(timer)
          if (errors.length) broken.add(options)
          else broken.delete(options)
          if (!broken.size) timer = setTimeout(() => (writeRelease(out), changed(out)), 150)
        }),
    }
    const plugins = [...(options.plugins ?? []), afterwards]
    ;(await esbuild.context({ ...options, plugins })).watch()
  }
}

function copyFiles(out) {
  mkdirSync(out, { recursive: true })
  for (const [from, to] of Object.entries(copies)) cpSync(join(root, from), join(out, to), { recursive: true })
}

/** The release tag names the files that the page loads: same files, same tag, on every machine. */
function writeRelease(out) {
  const hash = createHash('sha256')
  const assets = join(out, 'assets')
  for (const name of readdirSync(assets, { recursive: true }).sort())
    if (/\.(js|css)$/.test(name)) hash.update(name).update(readFileSync(join(assets, name)))
  writeFileSync(join(out, 'release.txt'), `chat-web-${hash.digest('hex').slice(0, 12)}`)
}

const sourcesFile = 'sources.txt'

/** Stands for everything that a build is made of. */
function sourcesHash() {
  const hash = createHash('sha256')
  const folders = ['src', 'site', 'art'].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true }).map((name) => join(folder, name)),
  )
  for (const name of [...folders, 'tools/build.mjs', 'package-lock.json'].sort()) {
    const path = join(root, name)
    if (statSync(path).isFile()) hash.update(name).update(readFileSync(path))
  }
  return hash.digest('hex')
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
