/**
 * Where a device is, in words. The app names the town itself; browsers only tell a position, which becomes the nearest
 * town of some size. The position is not kept.
 */
import { text } from '../ground/fields.ts'

interface Town {
  name: string
  /** Two letters. */
  country: string
}

/** Where the site's members live. */
export const homeCountry = 'HU'

const farthestKm = 40
const kmPerDegree = 111
/** Whoever is near the border lives on this side of it: a false alarm would be worse than none. */
const foreignDistance = 3

const towns = Object.entries({
  HU: `Ajka 47.10 17.56, Baja 46.18 18.95, Balassagyarmat 48.07 19.29, Békéscsaba 46.68 21.09, Berettyóújfalu 47.22 21.54,
    Budapest 47.50 19.04, Cegléd 47.17 19.80, Debrecen 47.53 21.62, Dunaújváros 46.96 18.94, Eger 47.90 20.37,
    Érd 47.39 18.92, Esztergom 47.79 18.74, Gödöllő 47.60 19.36, Gyöngyös 47.78 19.93, Győr 47.68 17.63,
    Hatvan 47.67 19.68, Hódmezővásárhely 46.42 20.33, Jászberény 47.50 19.91, Kalocsa 46.53 18.98, Kaposvár 46.36 17.79,
    Karcag 47.32 20.93, Kecskemét 46.91 19.69, Keszthely 46.77 17.25, Kiskunfélegyháza 46.71 19.85,
    Kiskunhalas 46.43 19.48, Kisvárda 48.22 22.08, Komárom 47.74 18.12, Makó 46.22 20.48, Mátészalka 47.95 22.32,
    Miskolc 48.10 20.78, Mohács 45.99 18.68, Mosonmagyaróvár 47.87 17.27, Nagykanizsa 46.45 16.99,
    Nyíregyháza 47.96 21.72, Orosháza 46.56 20.67, Ózd 48.22 20.29, Paks 46.62 18.86, Pápa 47.33 17.47, Pécs 46.07 18.23,
    Salgótarján 48.10 19.80, Sárvár 47.25 16.94, Sátoraljaújhely 48.40 21.66, Siófok 46.90 18.05, Sopron 47.68 16.59,
    Szeged 46.25 20.15, Székesfehérvár 47.19 18.41, Szekszárd 46.35 18.70, Szolnok 47.17 20.18, Szombathely 47.23 16.62,
    Tapolca 46.88 17.44, Tata 47.65 18.32, Tatabánya 47.57 18.40, Vác 47.78 19.13, Veszprém 47.09 17.91,
    Zalaegerszeg 46.84 16.84`,
  AT: 'Bécs 48.21 16.37, Graz 47.07 15.44, Innsbruck 47.27 11.40, Linz 48.31 14.29, Salzburg 47.81 13.05',
  SK: 'Kassa 48.72 21.26, Nyitra 48.31 18.09, Pozsony 48.15 17.11',
  RO: `Arad 46.18 21.32, Bukarest 44.43 26.10, Csíkszereda 46.36 25.80, Kolozsvár 46.77 23.59, Marosvásárhely 46.55 24.56,
    Nagyvárad 47.06 21.93, Szatmárnémeti 47.79 22.88, Székelyudvarhely 46.30 25.29, Temesvár 45.75 21.23`,
  RS: 'Belgrád 44.79 20.45, Szabadka 46.10 19.67, Újvidék 45.25 19.84',
  HR: 'Eszék 45.55 18.69, Zágráb 45.81 15.98',
  SI: 'Ljubljana 46.06 14.51, Maribor 46.55 15.65',
  UA: 'Beregszász 48.20 22.64, Kijev 50.45 30.52, Ungvár 48.62 22.30',
  DE: 'Berlin 52.52 13.40, Frankfurt 50.11 8.68, Hamburg 53.55 9.99, Köln 50.94 6.96, München 48.14 11.58, Stuttgart 48.78 9.18',
  GB: 'Edinburgh 55.95 -3.19, London 51.51 -0.13, Manchester 53.48 -2.24',
  US: 'Los Angeles 34.05 -118.24, New York 40.71 -74.01',
  UY: 'Montevideo -34.90 -56.19',
}).flatMap(([country, list]) =>
  list.split(',').map((entry) => {
    const [, name = '', lat, lon] = /^\s*(.+) (\S+) (\S+)$/.exec(entry) ?? []
    return { country, name, lat: Number(lat), lon: Number(lon) }
  }),
)

/** What a device's report says of where it is. */
export function townIn(fields: Record<string, unknown>): Town | undefined {
  const name = ['gps_city', 'gps_region', 'gps_country_name'].map((field) => text(fields, field, 120)).find(Boolean)
  if (name) return { name, country: text(fields, 'gps_country', 2).toUpperCase() }
  const [lat, lon] = [text(fields, 'gps_lat'), text(fields, 'gps_lon')]
  return lat && lon ? nearestTown(Number(lat), Number(lon)) : undefined
}

function nearestTown(lat: number, lon: number): Town | undefined {
  const kmPerLongitude = kmPerDegree * Math.cos((lat * Math.PI) / 180)
  const [nearest] = towns
    .map((town) => ({ ...town, km: Math.hypot((town.lat - lat) * kmPerDegree, (town.lon - lon) * kmPerLongitude) }))
    .filter(({ km }) => km < farthestKm)
    .map((town) => ({ ...town, km: town.country === homeCountry ? town.km : town.km * foreignDistance }))
    .sort((a, b) => a.km - b.km)
  return nearest
}
