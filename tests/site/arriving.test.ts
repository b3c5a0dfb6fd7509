import { beforeAll, beforeEach, expect, test } from 'vitest'
import { arrive, newcomer, openSite, site, soon, type Member } from './members.ts'
import type { SignedIn } from './server.ts'

openSite()

/** Bence at another device, and his conversation with Anna. */
let bence: SignedIn
let cid: number
/** Every test's texts are its own. */
let count = 0

const benceWrites = async (body = `${++count}. üzenet`) => {
  await bence.api('send', { conversation_id: cid, body })
  return body
}

const listsAsNewest = (member: Member, body: string) => soon(() => member.row('Bence').innerText()).toContain(body)

beforeAll(async () => {
  bence = await site.signIn('Bence')
  cid = (await bence.api('create_private', { target: 'Anna' })).conversation_id
})

beforeEach(async () => {
  await benceWrites()
})

test('the list shows who wrote what, who is there, how much is unread, and what comes in meanwhile', async () => {
  const anna = await arrive('Anna')
  expect(await anna.row('Bence').innerText()).toMatch(/Bence\nonline\n1. üzenet\n\d\d:\d\d\n1$/)
  // With the socket open the site is asked every two minutes: only its word can bring this in time.
  await benceWrites('Hoztam lángost')
  await soon(() => anna.row('Bence').innerText()).toMatch(/Hoztam lángost\n\d\d:\d\d\n2$/)
})

test('where no socket gets through, polling brings the news', async () => {
  const anna = await newcomer('Anna')
  await anna.page.routeWebSocket(/realtime/, (socket) => socket.close())
  await anna.visit()
  await anna.logIn()
  await anna.row('Bence').waitFor()
  await listsAsNewest(anna, await benceWrites())
})

test('a site that stops and starts again heals by itself', async () => {
  const anna = await arrive('Anna')
  const strip = anna.page.locator('#kvdQxNetStrip')
  await site.kill()
  await soon(() => strip.innerText()).toBe('Offline')
  expect(await anna.lists()).toEqual(['Bence'])
  await site.restart()
  await soon(() => strip.innerText()).toBe('Újra online')
  await listsAsNewest(anna, await benceWrites())
  await soon(() => strip.isVisible()).toBe(false)
})

test('a wrong password is told, and the right one still opens the chat', async () => {
  const anna = await newcomer('Anna')
  await anna.visit()
  await anna.logIn('tikot')
  await soon(() => anna.page.getByRole('alert').innerText()).toBe('Hibás azonosító vagy jelszó.')
  await anna.logIn()
  await anna.row('Bence').waitFor()
})

test('a session that ends elsewhere leads to the login, and from there back', async () => {
  const anna = await arrive('Anna')
  await anna.endSession()
  await benceWrites()
  await anna.page.waitForURL(/force_login=1&session_expired=1/)
  await soon(() => anna.page.getByRole('alert').innerText()).toBe('A munkamenet lejárt. Jelentkezz be újra.')
  await anna.logIn()
  await anna.row('Bence').waitFor()
})

test('an address that names no conversation of the member opens the list', async () => {
  const anna = await arrive('Anna')
  await anna.visit('#c=999')
  await anna.page.reload()
  await anna.row('Bence').waitFor()
  await anna.openConversation('Bence')
})

test('on a page without the chat the script only says that it is there', async () => {
  const anna = await newcomer('Anna')
  const asked: string[] = []
  anna.page.on('request', (request) => asked.push(request.url()))
  await anna.visit()
  await anna.page.route(/\/chat\/$/, async (route) => {
    const answer = await route.fetch()
    await route.fulfill({ response: answer, body: (await answer.text()).replace('id="kvdPelorixPanel"', '') })
  })
  await anna.logIn()
  await anna.page.waitForFunction(() => '__kvdSharedRelationshipsClient' in window)
  expect(asked.filter((url) => url.includes('api='))).toEqual([])
})
