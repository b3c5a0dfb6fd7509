import { beforeEach, expect, test } from 'vitest'
import { installMobileLayout } from '../../site/page/modules/mobile-layout.ts'
import { $, pageGlobal, publish } from '../../src/core/page.ts'
import { startPage } from './fixtures.ts'

interface Controller {
  sync(reason?: string): void
  snapshot(): { keyboardOpen: boolean; focused: boolean; native: boolean; viewportHeight: number }
  isNativeAndroid(): boolean
}

const view = window.visualViewport!
const fullHeight = view.height
const root = document.documentElement

/** Covers the lower part of the page, as a phone's keyboard does. */
function cover(px: number): void {
  Object.defineProperty(view, 'height', { configurable: true, get: () => fullHeight - px })
}

const controller = () => pageGlobal<Controller>('KVDMobileLayoutControllerV780')!
const visibleHeight = () => root.style.getPropertyValue('--kvd-pelorix-vvh')

beforeEach(() => {
  startPage()
  publish('__PELORIX_NATIVE_INSETS', undefined)
  cover(0)
  installMobileLayout()
  controller().sync()
})

test('a keyboard leaves the style sheet the box above it', () => {
  expect(visibleHeight()).toBe(`${fullHeight}px`)
  expect(controller().snapshot()).toMatchObject({ keyboardOpen: false, focused: false, native: false })

  let changes = 0
  window.addEventListener('KVDMobileViewportChanged', () => changes++)
  cover(300)
  controller().sync('interaction')
  expect(visibleHeight()).toBe(`${fullHeight - 300}px`)
  expect(controller().snapshot()).toMatchObject({ keyboardOpen: true, viewportHeight: fullHeight - 300 })
  controller().sync('home-list-safe-reflow')
  expect(changes).toBe(1)

  $('kvdPelorixIn')!.focus()
  expect(controller().snapshot().focused).toBe(true)
})

test("the app's own word about its keyboard counts", () => {
  publish('__PELORIX_NATIVE_INSETS', { keyboardOpen: true })
  expect(controller().snapshot().keyboardOpen).toBe(true)
  cover(300)
  publish('__PELORIX_NATIVE_INSETS', { keyboardOpen: false })
  expect(controller().snapshot().keyboardOpen).toBe(false)
})
