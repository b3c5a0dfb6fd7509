/** Reads what a request sent: every value may be anything. */
import { Refusal } from './refusal.ts'

type Fields = Record<string, unknown>

/** A whole number of at least 0; 0 for everything else. */
export function int(fields: Fields, name: string): number {
  const value = fields[name]
  const number =
    typeof value === 'number' ? value : typeof value === 'string' && /^\d{1,15}$/.test(value) ? Number(value) : 0
  return Number.isSafeInteger(number) && number > 0 ? number : 0
}

export function text(fields: Fields, name: string, longest = 2000): string {
  const value = fields[name]
  const written = typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
  return written.slice(0, longest)
}

/** 1, "1", true; 0 for everything else. */
export const flag = (fields: Fields, name: string): 0 | 1 =>
  fields[name] === 1 || fields[name] === '1' || fields[name] === true ? 1 : 0

export const has = (fields: Fields, name: string): boolean => Object.hasOwn(fields, name) && fields[name] !== ''

/** A list of texts, also as JSON text, which is how forms send one. */
export function texts(fields: Fields, name: string, most = 1000): string[] {
  return list(fields, name)
    .filter((value): value is string => typeof value === 'string')
    .slice(0, most)
}

export function ints(fields: Fields, name: string, most = 1000): number[] {
  return list(fields, name)
    .map(Number)
    .filter((value) => Number.isSafeInteger(value) && value > 0)
    .slice(0, most)
}

export function list(fields: Fields, name: string): unknown[] {
  let value = fields[name]
  if (typeof value === 'string') {
    try {
      value = JSON.parse(value)
    } catch {
      throw new Refusal('bad_request')
    }
  }
  return Array.isArray(value) ? value : []
}
