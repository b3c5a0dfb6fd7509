/** Installing the chat as an app: the browser's offer, or the way to it in words. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $, publish } from '../../src/core/page.ts'
import { installInstallButton } from '../../src/notify/install-app.ts'
import { startPage } from './fixtures.ts'
import { expectFailures } from './setup.ts'

const ensure = vi.fn(async (_force?: boolean): Promise<unknown> => ({}))

beforeEach(() => {
  startPage()
  vi.clearAllMocks()
  ensure.mockResolvedValue({})
  for (const name of ['InstallPrompt', 'Installed', 'SwReady', 'SwError']) publish(`__kvdPelorix${name}`, undefined)
  publish('kvdQxEnsureChatServiceWorker', ensure)
  vi.spyOn(navigator.serviceWorker, 'ready', 'get').mockResolvedValue({} as never)
})

afterEach(() => {
  vi.restoreAllMocks()
  for (const name of ['kvdQxEnsureChatServiceWorker', 'kvdQxChatIsNativeAndroidApp']) publish(name, undefined)
})

const button = () => $('kvdPelorixInstallBtn')!
const says = () => button().textContent!.trim()
const fact = (name: string) => (window as unknown as Record<string, unknown>)[`__kvdPelorix${name}`]
const dialog = () => document.querySelector('.kvdPelorixDialogOverlay:not([hidden]) .kvdPelorixDialogBody')?.textContent

test('an offer is good for one question, also when it fails', async () => {
  installInstallButton()
  expect([says(), button().classList.contains('is-unavailable')]).toEqual(['Chat telepítése', true])
  const failures = expectFailures()
  const prompt = vi.fn().mockRejectedValue(new Error('used'))
  const offer = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), { prompt })
  window.dispatchEvent(offer)
  expect([says(), offer.defaultPrevented]).toEqual(['Telepítés indítása', true])
  button().click()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  await vi.waitFor(() => expect(says()).toBe('Chat telepítése'))
  expect([failures.length, fact('InstallPrompt')]).toEqual([1, null])
  window.dispatchEvent(new Event('appinstalled'))
  expect(fact('Installed')).toBe(true)
})

test('without an offer the member reads where the browser has it, and what the worker lacks', async () => {
  installInstallButton()
  await vi.waitFor(() => expect(fact('SwReady')).toBe(true))
  ensure.mockRejectedValue(new Error('Disk full'))
  button().click()
  await vi.waitFor(() =>
    expect(dialog()).toMatch(/^Chrome\/Edge PC: .* SW hiba: a böngésző nem indította el a háttérprogramot\.$/),
  )
  expect($('kvdPelorixInstallHelp')!.textContent).toBe(dialog())
  expect([fact('SwReady'), ensure.mock.lastCall]).toEqual([false, [true]])
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
})

test('an installed chat says so; the phone app registers nothing', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as never)
  installInstallButton()
  expect([says(), button().classList.contains('is-on')]).toEqual(['Telepítve', true])
  vi.clearAllMocks()
  publish('kvdQxChatIsNativeAndroidApp', () => true)
  installInstallButton()
  expect(ensure).not.toHaveBeenCalled()
})
