/** Conversations made of the sample rows. */
import { html, type Markup } from '../../src/core/text.ts'
import {
  album,
  delivered,
  document,
  failed,
  linkCard,
  message,
  onServer,
  photo,
  read,
  readOnlyNotice,
  sending,
  separator,
  systemNotice,
  video,
  voice,
} from './messages.ts'

const all = (...rows: Markup[]): Markup => html`${rows}`

const camping = linkCard({
  host: 'badacsonykemping.hu',
  title: 'Vízparti sátorhelyek júliusra',
  description: 'Még 6 szabad hely a hétvégére',
  image: 'morning-lake',
})

export const withReka = all(
  separator('Tegnap 18:42'),
  message({ from: 'Réka', text: 'Megjöttek a múlt heti képek!', time: '18:40' }),
  message({ from: 'Réka', pack: album(6), reactions: '😍❤️', time: '18:42', rowClasses: 'kvdPelorixMediaGroupMsg' }),
  message({
    from: 'Anna',
    text: 'Persze, már a kocsiban van!',
    answers: ['↩ Válaszoltál neki: Réka', 'Réka', 'Hozzátok a nagy sátrat is?'],
    status: read,
    time: '18:44',
  }),
  separator('14:28'),
  message({ from: 'Réka', text: 'Ezt a helyet néztem ki 😊', outside: camping, source: 'Mobilról', time: '14:28' }),
  message({ from: 'Anna', card: voice(true), reactions: '👍', status: read, seen: ['Réka'] }),
)

export const inGroup = all(
  separator('17:05'),
  systemNotice,
  message({ from: 'Zsófi', text: 'Nézzétek ezt a naplementét 😍', reactions: '❤️😮', time: '17:05' }),
  message({ from: 'Anna', text: 'Hozok fügét meg sajtot', status: read, time: '17:11' }),
  message({
    from: 'Anna',
    text: '🧀🍇',
    bubbleClasses: 'kvdPelorixEmojiOnly',
    status: read,
    time: '17:12',
    seen: ['Zsófi', 'Máté', 'Bence'],
  }),
  message({
    from: 'Máté',
    text: 'Akkor én a bort!',
    answers: ['↩ Máté válaszolt neked.', 'Anna', 'Hozok fügét meg sajtot'],
    time: '17:14',
  }),
  message({ from: 'Nóra', text: 'Én a fehér színt választottam, és sötét betűkkel írok', time: '17:15' }),
  message({ from: 'Nóra', card: voice(false), time: '17:15' }),
  message({
    from: 'Lilla',
    text: 'Sárga, de olvasható: https://badacsonykemping.hu/foglalas',
    time: '17:16',
  }),
  message({ from: 'Lilla', text: 'Ugyanő', time: '17:16' }),
)

export const media = all(
  separator('2023. dec. 24. 18:30'),
  message({ from: 'Réka', card: photo('forest-mist'), bubbleClasses: 'kvdPelorixImageOnly kvdPelorixMediaOnly' }),
  message({ from: 'Anna', text: 'Ilyen volt odafent:', card: photo('lights-square'), status: read }),
  message({ from: 'Réka', card: video, bubbleClasses: 'kvdPelorixVideoOnly' }),
  message({ from: 'Anna', card: document, status: onServer }),
  message({ from: 'Réka', pack: album(2) }),
  message({ from: 'Anna', pack: album(3), status: delivered }),
)

export const links = all(
  message({
    from: 'Réka',
    card: linkCard({ host: 'film.hu', title: 'Így készül a világ legnagyobb lecsója', image: 'red-hills', film: true }),
    bubbleClasses: 'kvdPelorixLinkOnly',
  }),
  message({
    from: 'Anna',
    text: 'Itt is van valami',
    outside: linkCard({ host: 'peldaoldal.hu', title: 'peldaoldal.hu' }),
    status: delivered,
  }),
  message({
    from: 'Réka',
    text: 'Ennek nincs meg a képe',
    outside: linkCard({ host: 'kepek.hu', title: 'Fotók', image: 'nincs', broken: true }),
  }),
  message({
    from: 'Réka',
    card: linkCard({ host: 'peldaoldal.hu', title: 'Egy oldal kép nélkül', description: 'Leírás' }),
    bubbleClasses: 'kvdPelorixLinkOnly',
  }),
)

export const everyState = all(
  separator('Cs 18:30'),
  message({
    from: 'Réka',
    text: 'Megszentségteleníthetetlenségeskedéseitekért-legeslegelkáposztásíthatatlanságoskodásaitokért',
  }),
  message({ from: 'Réka', text: 'Visszavont egy üzenetet', rowClasses: 'kvdPelorixDeletedMsg' }),
  message({ from: 'Réka', card: voice(false, 'A hang nem tölthető be. Koppints az újrapróbáláshoz.') }),
  message({
    from: 'Anna',
    text: 'Első sor\nMásodik sor, amely elég hosszú ahhoz, hogy a buborék két sorba törje',
    edited: true,
    status: read,
  }),
  message({ from: 'Anna', text: 'Itt vagyok a mólónál', status: delivered }),
  message({ from: 'Anna', text: 'És még egy', status: delivered }),
  message({ from: 'Anna', text: 'Ez is fent van már', status: onServer }),
  message({ from: 'Anna', text: 'Hol vagytok?', status: failed, rowClasses: 'kvdQxOfflineFailed' }),
  message({ from: 'Anna', text: 'Indulok!', status: sending, rowClasses: 'kvdQxSendPending' }),
  readOnlyNotice,
)
