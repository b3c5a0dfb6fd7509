/** A member turns the notifications on, closes the chat, is told of a message, and opens it from there. */
import { afterAll, beforeAll, test } from 'vitest'
import { arrive, openSite, site, soon } from './members.ts'
import { startPushService, type PushService } from './push-service.ts'
import { until, type Answer, type SiteOptions } from './server.ts'

const options: SiteOptions = {}
let service: PushService

beforeAll(async () => {
  service = await startPushService()
  options.env = service.env
})
openSite(options)
afterAll(() => service?.close())

test('a bell, a message, a notification, a tap', async () => {
  const anna = await site.signIn('Anna')
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('send', { conversation_id, body: 'Itt vagy?' })

  const bence = await arrive('Bence', 'desktop')
  const { page } = bence
  const context = page.context()
  await context.grantPermissions(['notifications'], { origin: bence.line.address })
  const browser = service.subscribe()
  // The browser's maker can't be reached from a test: this is what it would answer.
  await page.evaluate((sub) => {
    const subscription = { endpoint: sub.endpoint, toJSON: () => sub }
    PushManager.prototype.subscribe = async () => subscription as never
  }, browser.sub)

  await page.getByRole('button', { name: 'Menü' }).click()
  const bell = page.locator('#kvdPelorixPushBtn')
  await bell.getByText('koppints a bekapcsoláshoz').waitFor()
  await bell.click()
  await bell.getByText('Web push: bekapcsolva ✓').waitFor()
  const [first] = await browser.got(1)

  // From here on this page stands for one that lies behind others: it only keeps the worker reachable.
  const protocol = await context.newCDPSession(page)
  let registrationId = ''
  protocol.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
    registrationId = registrations.at(-1)?.registrationId ?? registrationId
  })
  await protocol.send('ServiceWorker.enable')
  await until(() => registrationId)
  const deliver = (push: Answer) =>
    protocol.send('ServiceWorker.deliverPushMessage', {
      origin: bence.line.address,
      registrationId,
      data: JSON.stringify(push),
    })
  // Asked while one is about to show, the browser forgets that one: so the worker says when it stands there.
  const [worker] = context.serviceWorkers()
  await worker!.evaluate(`{
    self.shown = []
    const show = registration.showNotification.bind(registration)
    registration.showNotification = async (title, options) => {
      await show(title, options)
      shown.push(title + ': ' + options.body)
    }
  }`)
  const shown = () => worker!.evaluate('shown')
  await deliver(first!)
  await soon(shown).toEqual(['Pelorix: Az értesítések működnek ezen az eszközön.'])

  await anna.api('send', { conversation_id, body: 'Hozd a sátrat is!' })
  const [, news] = await browser.got(2)
  await deliver(news!)
  await soon(shown).toContain('Anna: Hozd a sátrat is!')

  // Only a real tap, which a script can't make, may bring a window to the front.
  bence.failures.expected = true
  await worker!.evaluate(`registration.getNotifications().then((shown) => {
    const notification = shown.find(({ title }) => title === 'Anna')
    dispatchEvent(new NotificationEvent('notificationclick', { notification }))
  })`)
  await page.locator('#kvdPelorixPanel:not(.home-mode)').waitFor()
  await soon(() => bence.isOnScreen('Hozd a sátrat is!')).toBe(true)
})
