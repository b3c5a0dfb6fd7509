// `npm start`: installs what is missing, builds, and serves the site. With --watch it does so again after every save.
import { fork } from 'node:child_process'
import { join } from 'node:path'
import { ensurePackages, root } from './setup.mjs'

ensurePackages()
const { build, watch } = await import('./build.mjs')

let server
function serve() {
  server = fork(join(root, 'build/server.mjs'), { cwd: root, execArgv: ['--enable-source-maps'] })
  server.on('exit', (code) => {
    // Without a code something has killed it: whoever watches over the site must hear of that.
    if (!server.replaced) process.exit(code ?? 1)
  })
}

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => (server ? server.kill(signal) : process.exit(1)))

if (process.argv.includes('--watch')) {
  await watch(() => {
    if (!server) return serve()
    server.replaced = true
    server.once('exit', serve)
    server.kill('SIGTERM')
  })
} else {
  await build()
  serve()
}
