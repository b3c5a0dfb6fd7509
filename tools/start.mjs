// `npm start`: installs what is missing, builds, and serves the site. With --watch it does so again after every save.
import { fork } from 'node:child_process'
import { join } from 'node:path'
import { ensurePackages, root } from './setup.mjs'

ensurePackages()
const { ensureBuild, finished, watch } = await import('./build.mjs')

let server
function serve(folder) {
  const env = { ...process.env, CHAT_BUILD: folder }
  server = fork(join(folder, 'server.mjs'), { cwd: root, env, execArgv: ['--enable-source-maps'] })
  server.on('exit', (code) => {
    // Without a code something has killed it: whoever watches over the site must hear of that.
    if (!server.replaced) process.exit(code ?? 1)
  })
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => (server ? server.kill(signal) : process.exit(1)))
}

if (process.argv.includes('--watch')) {
  await watch((folder) => {
    if (!server) return serve(folder)
    server.replaced = true
    server.once('exit', () => serve(folder))
    server.kill('SIGTERM')
  })
} else {
  await ensureBuild()
  serve(finished)
}
