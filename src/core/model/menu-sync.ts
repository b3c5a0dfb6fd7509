/** What the menus show follows the state: each part of them registers a hook here, which runs after every change. */
import { guard } from '../guard.ts'
import { publish } from '../page.ts'

type Hook = () => void

const hooks = new Set<Hook>()

/** Registers a hook once, and runs it at once, also when it was registered before. */
export function kvdQxRegisterMenuSyncV578(hook: unknown): void {
  if (typeof hook !== 'function') return
  hooks.add(hook as Hook)
  guard(hook as Hook)
}

export function kvdQxRunMenuSyncV578(): void {
  for (const hook of hooks) guard(hook)
}

/** Lets modules of the page register hooks too. */
export function installMenuSync(): void {
  publish('kvdQxRegisterMenuSyncV578', kvdQxRegisterMenuSyncV578)
  publish('kvdQxRunMenuSyncV578', kvdQxRunMenuSyncV578)
}
