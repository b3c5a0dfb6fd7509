// Writes build/gallery.html: the page in every state, filled with samples, at phone and desktop size. Open it from the
// disk; a click on a title shows one state alone. With names of states as arguments it also takes their pictures:
//   node tools/gallery/gallery.mjs chats conversation
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import * as esbuild from 'esbuild'
import { root } from '../setup.mjs'

const out = join(root, 'build')
const file = join(out, 'gallery.html')

/**
 * Returns the bundle as text: write: false leaves it in outputFiles, and as every caller names a
 * single entry point, the first output is the one used. The caller's options are spread last, so
 * they win over the defaults.
 */
const bundled = async (options) => {
  const { outputFiles } = await esbuild.build({
    absWorkingDir: root,
    bundle: true,
    minify: true,
    write: false,
    target: ['chrome111', 'firefox121', 'safari16.4'],
    ...options,
  })
  return outputFiles[0].text
}

/**
 * Icons go into the CSS as data URLs. Addresses under /assets/ stay as written, so esbuild does
 * not look for those files.
 */
const sheet = (entry) => bundled({ entryPoints: [entry], loader: { '.svg': 'dataurl' }, external: ['/assets/*'] })

/**
 * Here the loader gives SVG files as text, since the states write icons into markup. The iife
 * format with a globalName makes the exports reachable as gallery.show and gallery.names in the
 * page's own script.
 */
const [app, later, login, script] = await Promise.all([
  sheet('src/styles.css'),
  sheet('src/later.css'),
  sheet('site/page/login.css'),
  bundled({
    entryPoints: ['tools/gallery/states.ts'],
    loader: { '.svg': 'text' },
    format: 'iife',
    globalName: 'gallery',
  }),
])

mkdirSync(out, { recursive: true })
// One file serves as both list and state. Without a hash it lists the names with two frames each,
// and every frame loads the same file with a hash such as #chats, which shows that state. A new
// hash alone does not load a page again, hence the reload. The replacements keep a closing script
// tag inside the bundle or the CSS from ending the script element early.
writeFileSync(
  file,
  `<!doctype html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
<title>Gallery</title>
<body>
<script>${script.replaceAll('</script', '<\\/script')}</script>
<script>
const sheets = ${JSON.stringify({ app: app + later, login }).replaceAll('<', '\\u003c')}
const name = decodeURIComponent(location.hash.slice(1))
const style = document.createElement('style')
document.head.append(style)
if (name) {
  style.textContent = name.startsWith('login') ? sheets.login : sheets.app
  gallery.show(name)
} else {
  style.textContent = 'body{margin:24px;background:#000;color:#ccc;font:14px system-ui}div{display:inline-block;margin:0 20px 28px 0}' +
    'a{display:block;margin-bottom:8px;color:inherit}iframe{border:1px solid #333;border-radius:20px;height:892px;width:412px}' +
    '.wide{height:800px;width:1280px}'
  document.body.innerHTML = gallery.names.map((name) => ['', 'wide'].map((size) =>
    '<div><a href="#' + name + '">' + name + '</a><iframe loading="lazy" class="' + size + '" src="#' + name + '"></iframe></div>').join('')).join('')
}
onhashchange = () => location.reload()
</script>
`,
)

const wanted = process.argv.slice(2)
if (wanted.length) await takePictures(wanted)

/**
 * Playwright is imported only here, so writing the page without taking pictures does not need it.
 */
async function takePictures(names) {
  const { chromium } = await import('playwright')
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  // WIDTH changes the phone only. At scale factor 2, a width of 412 gives a picture 824 pixels
  // wide.
  const devices = {
    phone: {
      viewport: { width: Number(process.env.WIDTH ?? 412), height: 892 },
      deviceScaleFactor: 2,
      hasTouch: true,
      isMobile: true,
    },
    desktop: { viewport: { width: 1280, height: 800 } },
  }
  const pictures = join(out, 'gallery')
  mkdirSync(pictures, { recursive: true })
  for (const [device, options] of Object.entries(devices)) {
    const context = await browser.newContext(options)
    for (const name of names) {
      // Each picture gets its own page, since a state expects an untouched DOM.
      const view = await context.newPage()
      view.on('pageerror', (error) => console.error(name, error.message))
      await view.goto(`${pathToFileURL(file)}#${name}`)
      if (process.env.FONT) await view.addStyleTag({ content: `:root{--font:${process.env.FONT},'Noto Color Emoji'}` })
      // A fixed wait, not a signal that images and fonts are ready.
      await view.waitForTimeout(500)
      await view.screenshot({ path: join(pictures, `${name}-${device}.png`) })
      await view.close()
    }
    await context.close()
  }
  await browser.close()
}
