/** What names look like: two that differ for the computer alone would let one member pass for another. */
import { withoutAccents } from '../../../src/core/text.ts'

/** Letters of other alphabets, and below each the Latin one that looks the same. */
const latinTwins = pairsOf(
  'АаВЕеКМНОоРрСсТУуХхІіЈјЅѕһԁӀӏѴѵΑαΒΕΖΗΙΚΜΝΟοΡρΤΥΧνικυꓮꓐꓚꓓꓰꓝꓖꓧꓲꓙꓗꓡꓟꓠꓳꓑꓣꓢꓔꓴꓦꓪꓫꓬꓜıǀƖƿ',
  'AaBEeKMHOoPpCcTYyXxIiJjSshdllVvAaBEZHIKMNOoPpTYXvikuABCDEFGHIJKLMNOPRSTUVWXYZillp',
)

/** Accents that cross their letter, and so are none for the computer. */
const crossed = pairsOf('ħⱥłƚøɵɇɍɨƀđŧ', 'hallooeribdt')

function pairsOf(letters: string, others: string): Map<string, string> {
  return new Map([...letters].map((letter, at) => [letter, others[at]!]))
}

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
  lookOf(withoutAccents(name.slice(0, longest))).replace(/./gsu, (sign) =>
    /[\p{L}\p{N}]/u.test(sign) ? (crossed.get(sign) ?? sign) : '',
  )

/**
 * Letters that may stand together. Of the Latin ones these are all that Europe writes with; others, such as those for
 * sounds, look like them.
 */
const alphabets = [
  /^[A-Za-zªº\u00c0-\u024fə\u1e00-\u1eff\p{Script=Common}\p{Script=Inherited}]*$/u,
  /^[\p{Script=Cyrillic}\p{Script=Common}\p{Script=Inherited}]*$/u,
  /^[\p{Script=Greek}\p{Script=Common}\p{Script=Inherited}]*$/u,
  /^[^\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]*$/u,
]

/** Some look like letters, and some count as such. */
const emoji = /\p{ExtPict}/gu

/** Nobody writes a name so who does not want it to look like another. */
export function mixesAlphabets(name: string): boolean {
  const letters = name.slice(0, longest).replace(emoji, '')
  return ![letters, letters.normalize('NFKC')].every((form) => alphabets.some((alphabet) => alphabet.test(form)))
}

/** Whether members could read one of these names there. Among mixed alphabets any foreign letter may be a twin. */
export function passesFor(name: string, known: string[]): boolean {
  const isMixed = mixesAlphabets(name)
  const isAlike = (letter: string, wanted?: string) => letter === wanted || (isMixed && !/[a-z\d]/.test(letter))
  const looks = [name, name.replace(emoji, '')].map((form) => [...bareLookOf(form)])
  return known
    .map((wanted) => bareLookOf(wanted))
    .some((wanted) =>
      looks.some((look) => look.length === wanted.length && look.every((letter, at) => isAlike(letter, wanted[at]))),
    )
}
