/** What names look like: two that differ for the computer alone would let one member pass for another. */
import { withoutAccents } from '../../../src/core/text.ts'

/** Letters of other alphabets, and below each the Latin one that looks the same. */
const twins = [
  'АаВЕеКМНОоРрСсТУуХхІіЈјЅѕһԁӀӏѴѵΑαΒΕΖΗΙΚΜΝΟοΡρΤΥΧνικυ',
  'AaBEeKMHOoPpCcTYyXxIiJjSshdllVvAaBEZHIKMNOoPpTYXviku',
]
const latinTwins = new Map([...twins[0]!].map((letter, index) => [letter, twins[1]![index]!]))

const longest = 200

/** The same for names that members would take for one another; "I", "l" and "1" are one sign in many types. */
export const lookOf = (name: string): string =>
  Array.from(name.slice(0, longest).normalize('NFKC'), (letter) => latinTwins.get(letter) ?? letter)
    .join('')
    .replace(/[\p{Cf}\p{DI}]/gu, '')
    .toLowerCase()
    .replace(/[i1]/g, 'l')
    .replace(/0/g, 'o')

/** As `lookOf`, for names that must not even be hinted at: only letters and digits count, and no accents. */
export const bareLookOf = (name: string): string =>
  lookOf(withoutAccents(name.slice(0, longest))).replace(/[^\p{L}\p{N}]/gu, '')

/** Nobody writes a name so who does not want it to look like another. */
export const mixesAlphabets = (name: string): boolean =>
  /\p{Script=Latin}/u.test(name) && /[\p{Script=Cyrillic}\p{Script=Greek}]/u.test(name)
