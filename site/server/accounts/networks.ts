/** Who asks, as far as an address tells: whoever has one has others, too, and would otherwise count as many. */
import { isIP } from 'node:net'

/** Digits that addresses of the newer kind share: those of one line, of one home, and what anybody gets for the asking. */
const shared = [16, 14, 12]

/** The networks of an address, the smallest first. */
export function networksOf(address: string): string[] {
  if (isIP(address) !== 6 || address.includes('.')) return [address]
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':').filter(Boolean))
  const zeros = Array<string>(8 - head.length - tail.length).fill('0')
  const digits = [...head, ...zeros, ...tail].map((group) => group.padStart(4, '0')).join('')
  return shared.map((length) => digits.slice(0, length))
}
