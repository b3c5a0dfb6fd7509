/** Starts the chat site and stops it properly. */
import type { FastifyInstance } from 'fastify'
import { createApp } from './app.ts'
import { createTyping } from './conversations/typing.ts'
import { openCommunity } from './demo/community.ts'
import { startCompany } from './demo/company.ts'
import { hasRoomForFiles } from './files/disk-room.ts'
import { createChores } from './ground/chores.ts'
import { openFileFolders } from './ground/data-folder.ts'
import { isFull, migrate, openDatabase } from './ground/database.ts'
import { createHub } from './ground/hub.ts'
import { openKeyedHash } from './ground/keyed-hash.ts'
import { guarded, report } from './ground/report.ts'
import { readSettings, WrongSetting, type Settings } from './ground/settings.ts'
import type { Site } from './ground/site.ts'
import { allMembers, ensureMembers, nameOwner, ownerId } from './members/members.ts'
import { createPresence } from './members/presence.ts'
import { createPushNews } from './push/message-push.ts'
import { subjects } from './subjects.ts'

async function main(): Promise<void> {
  // What the site writes is nobody else's business on this machine.
  process.umask(0o077)
  const settings = readSettings(process.env)
  const site = openSite(settings)
  const community = await openCommunity(site)
  await ensureMembers(site.db, settings.members)
  // What can't be done on a full disk is tried again.
  for (const [name, { start }] of Object.entries(subjects)) {
    if (start) site.chores.begin(`start of ${name}`, () => void start(site))
  }
  const app = await createApp(site, Object.values(subjects))
  const address = await app.listen({ host: settings.host, port: settings.port })
  await hasRoomForFiles(settings.dataFolder)

  if (community) startCompany(site, community.memberIds)
  const lines = [`A chat itt érhető el: ${address}/chat/`]
  if (community) lines.push(`Próbáld ki Anna, Réka vagy Bence nevével. A közös jelszavuk: ${community.password}`)
  else if (!allMembers(site.db).length) {
    lines.push('Még senki sem léphet be. Így lesznek tagok: CHAT_DEMO=0 CHAT_MEMBERS="Név:jelszó,Név:jelszó" npm start')
  } else if (!ownerId(site.db)) {
    lines.push(`Az oldalnak nincs tulajdonosa: "${settings.owner}" nevű tag nincs. A CHAT_OWNER egy tag neve legyen.`)
  }
  // Terminals and service managers tell every process of the site, and `tools/start.mjs` passes it on once more.
  // "disconnect": that one is gone.
  let stopping: Promise<void> | undefined
  for (const end of ['SIGTERM', 'SIGINT', 'SIGHUP', 'disconnect']) process.on(end, () => (stopping ??= stop(app, site)))
  report(lines.join('\n'))
}

function openSite(settings: Settings): Site {
  nameOwner(settings.owner)
  const db = openDatabase(settings.dataFolder)
  openFileFolders(settings)
  migrate(db, subjects)
  const hub = createHub(db)
  const presence = createPresence(db, hub)
  return {
    settings,
    db,
    hub,
    chores: createChores(db),
    presence,
    typing: createTyping(db, hub),
    push: createPushNews(db, presence, settings),
    keyedHash: openKeyedHash(settings.dataFolder),
  }
}

/** Running requests are answered first, but a hanging one does not keep the server alive. */
async function stop(app: FastifyInstance, site: Site): Promise<void> {
  setTimeout(() => app.server.closeAllConnections(), 3000).unref()
  await app.close()
  // What can't be written now is no reason to go with a failure.
  for (const step of [site.presence.stop, site.db.close]) guarded('stop', step)()
  report('A chat leállt.')
  process.exit(0)
}

main().catch((failure) => {
  console.error(startFailure(failure))
  process.exit(1)
})

/** What whoever starts the site can do something about, in one line. */
function startFailure(failure: NodeJS.ErrnoException): string {
  const { PORT: port = '8080', HOST: host } = process.env
  const another = 'Válassz másikat, például: PORT=8081 npm start'
  const reasons: Record<string, string> = {
    EADDRINUSE: `A ${port} port már foglalt. ${another}`,
    EACCES: `A ${port} portot itt csak a rendszergazda nyithatja meg. ${another}`,
    EADDRNOTAVAIL: `A HOST nem ennek a gépnek a címe: ${host}`,
    ENOTFOUND: `A HOST nem ennek a gépnek a címe: ${host}`,
  }
  const reason = failure.syscall === 'listen' || failure.syscall === 'getaddrinfo' ? reasons[failure.code ?? ''] : ''
  if (reason || failure instanceof WrongSetting) return reason || failure.message
  return isFull(failure) ? 'Nincs elég hely a lemezen, ahol az adatmappa van.' : (failure.stack ?? String(failure))
}
