/**
 * Gives TypeScript importers the types of setup.mjs, which is plain JavaScript.
 */
export const root: string
export function ensurePackages(): void
export function findChromium(): string
export function ensureChromium(): string
