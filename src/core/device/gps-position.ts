/**
 * Positions as browser and phone app report them, in one form. The app's versions differ: a text "47.5,19.04,12", a
 * list, or a record under one of several namings, perhaps with the place's name.
 */
import { isRecord, parseJson, trimmed } from '../text.ts'

/** The position fields of a report to the site. */
export type GpsPayload = Record<string, string | number>

type Fields = Record<string, unknown>

/** Reads a position; null for none, an impossible one, and one older than `maxAgeMs` when that is given. */
export function kvdQxChatOpenGpsPayload(told: unknown, source: string, maxAgeMs = 0): GpsPayload | null {
  const position = fieldsOf(told)
  if (!position) return null
  const latitude = numberOf(position, ['lat', 'latitude', 'gps_lat'])
  const longitude = numberOf(position, ['lon', 'lng', 'longitude', 'gps_lon', 'gps_lng'])
  if (!isPlace(latitude, longitude)) return null
  const fixedAt = fixTime(position)
  if (maxAgeMs && fixedAt > 0 && Date.now() - fixedAt > maxAgeMs) return null
  const accuracy = numberOf(position, ['accuracy', 'gps_accuracy'])
  return {
    gps_lat: String(latitude),
    gps_lon: String(longitude),
    gps_accuracy: String(accuracy || 0),
    gps_ts: Math.floor((fixedAt || Date.now()) / 1000),
    gps_source: source,
    ...placeNames(position),
  }
}

const nothing = ['', '0', 'null', 'no_permission']
const numbers = /(-?\d+(?:[.,]\d+)?)\s*[,;\s]\s*(-?\d+(?:[.,]\d+)?)(?:\s*[,;\s]\s*(\d+(?:[.,]\d+)?))?/

function fieldsOf(told: unknown): Fields | null {
  if (typeof told !== 'string') return Array.isArray(told) ? listed(told) : isRecord(told) ? told : null
  const text = told.trim()
  if (nothing.includes(text.toLowerCase())) return null
  if (/^[{[]/.test(text)) {
    const parsed = parseJson(text)
    return typeof parsed === 'string' ? null : fieldsOf(parsed)
  }
  const found = numbers.exec(text)
  return found && listed(found.slice(1))
}

const listed = ([lat, lon, accuracy]: unknown[]): Fields => ({ lat, lon, accuracy })

/** A number that may have a decimal comma; an absent one reads as 0. */
const kvdQxChatOpenGpsNumber = (value: unknown): number => Number(trimmed(value).replace(',', '.'))

const numberOf = (position: Fields, names: string[]): number =>
  kvdQxChatOpenGpsNumber(names.map((name) => position[name]).find((value) => value != null))

/** 0, 0 lies in the sea and means that the device does not know. */
const isPlace = (latitude: number, longitude: number): boolean =>
  Math.abs(latitude) <= 90 &&
  Math.abs(longitude) <= 180 &&
  !(Math.abs(latitude) < 0.000001 && Math.abs(longitude) < 0.000001)

/** In ms; apps report seconds as well. */
function fixTime(position: Fields): number {
  const told = Number(position.ts || position.time || position.timestamp || Date.now())
  return told > 0 && told < 9_999_999_999 ? told * 1000 : told
}

const placeFields = {
  gps_city: ['city', 'locality', 'town', 'village', 'municipality', 'gps_city'],
  gps_region: ['region', 'adminArea', 'admin_area', 'state', 'county', 'gps_region'],
  gps_country: ['country', 'country_code', 'countryCode', 'gps_country'],
  gps_country_name: ['country_name', 'countryName', 'gps_country_name'],
}

function placeNames(position: Fields): GpsPayload {
  const names: GpsPayload = {}
  for (const [field, sources] of Object.entries(placeFields)) {
    const name = sources.map((source) => trimmed(position[source])).find(Boolean)
    if (name) names[field] = field === 'gps_country' ? name.toUpperCase().slice(0, 2) : name
  }
  return names
}
