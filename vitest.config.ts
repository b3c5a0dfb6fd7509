import { playwright } from '@vitest/browser-playwright'
import { readFileSync } from 'node:fs'
import { defineConfig } from 'vitest/config'

/** Drawings are imported as their markup, as in the bundles. */
const drawings = {
  name: 'drawings',
  enforce: 'pre' as const,
  load(id: string) {
    if (id.endsWith('.svg')) return `export default ${JSON.stringify(readFileSync(id, 'utf8'))}`
    return null
  },
}

const chromium = {
  executablePath: process.env.CHROMIUM,
  args: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--disable-quic',
    '--disable-background-networking',
  ],
}

/** Nothing lands without these tests: a hiccup of that one machine gets a second chance there, and its line says so. */
const retry = process.env.CI ? 1 : 0

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [drawings],
        test: {
          name: 'client',
          include: ['tests/client/**/*.test.ts'],
          setupFiles: ['tests/client/setup.ts'],
          testTimeout: 90_000,
          retry,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: chromium }),
            instances: [{ browser: 'chromium', viewport: { width: 412, height: 892 } }],
          },
        },
      },
      {
        plugins: [drawings],
        test: { name: 'site', include: ['tests/site/**/*.test.ts'], testTimeout: 180_000, hookTimeout: 120_000, retry },
      },
    ],
  },
})
