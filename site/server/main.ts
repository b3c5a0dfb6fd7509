/** Starts the chat site and stops it properly. */
import { mkdirSync, rmSync } from 'node:fs'
import type { FastifyInstance } from 'fastify'
import { createApp } from './app.ts'
import { createTyping } from './conversations/typing.ts'
import { openCommunity } from './demo/community.ts'
import { startCompany } from './demo/company.ts'
import { createChores } from './ground/chores.ts'
import { migrate, openDatabase } from './ground/database.ts'
import { createHub } from './ground/hub.ts'
import { openKeyedHash } from './ground/keyed-hash.ts'
import { guarded } from './ground/report.ts'
import { readSettings, WrongSetting, type Settings } from './ground/settings.ts'
import type { Site } from './ground/site.ts'
import { allMembers, ensureMembers, nameOwner } from './members/members.ts'
import { createPresence } from './members/presence.ts'
import { createPushNews } from './push/push.ts'
import { subjects } from './subjects.ts'

async function main(): Promise<void> {
  const settings = readSettings(process.env)
  const site = openSite(settings)
  const community = await openCommunity(site)
  await ensureMembers(site.db, settings.members, community?.memberIds)
  for (const subject of Object.values(subjects)) subject.start?.(site)
  const app = await createApp(site, Object.values(subjects))
  const address = await app.listen({ host: settings.host, port: settings.port })

  if (community) startCompany(site, community.memberIds)
  const lines = [`A chat itt érhető el: ${address}/chat/`]
  if (community) lines.push(`Próbáld ki Anna, Réka vagy Bence nevével. A közös jelszavuk: ${community.password}`)
  else if (!allMembers(site.db).length) {
    lines.push('Még senki sem léphet be. Így lesznek tagok: CHAT_DEMO=0 CHAT_MEMBERS="Név:jelszó,Név:jelszó" npm start')
  }
  // Terminals and service managers tell every process of the site, and `tools/start.mjs` passes it on once more.
  let stopping: Promise<void> | undefined
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, () => (stopping ??= stop(app, site)))
  console.log(lines.join('\n'))
}

function openSite(settings: Settings): Site {
  nameOwner(settings.owner)
  const db = openDatabase(settings.dataFolder)
  migrate(db, subjects)
  // Files of requests that a crash cut off.
  rmSync(settings.temporaryFolder, { recursive: true, force: true })
  const { uploadFolder, thumbFolder, previewFolder, avatarFolder, stickerFolder, temporaryFolder } = settings
  for (const folder of [uploadFolder, thumbFolder, previewFolder, avatarFolder, stickerFolder, temporaryFolder]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  }
  const hub = createHub(db)
  const presence = createPresence(db, hub)
  return {
    settings,
    db,
    hub,
    chores: createChores(db),
    presence,
    typing: createTyping(db, hub),
    push: createPushNews(db, presence, settings.dataFolder),
    keyedHash: openKeyedHash(settings.dataFolder),
  }
}

/** Running requests are answered first, but a hanging one does not keep the server alive. */
async function stop(app: FastifyInstance, site: Site): Promise<void> {
  setTimeout(() => app.server.closeAllConnections(), 3000).unref()
  await app.close()
  // What can't be written now is no reason to go with a failure.
  for (const step of [site.presence.stop, site.db.close]) guarded('stop', step)()
  process.exit(0)
}

main().catch((failure) => {
  console.error(startFailure(failure))
  process.exit(1)
})

/** What whoever starts the site can do something about, in one line. */
function startFailure(failure: NodeJS.ErrnoException): string {
  const port = process.env.PORT || 8080
  if (failure.code === 'EADDRINUSE') return `A ${port} port már foglalt. Válassz másikat, például: PORT=8081 npm start`
  return failure instanceof WrongSetting ? failure.message : (failure.stack ?? String(failure))
}
