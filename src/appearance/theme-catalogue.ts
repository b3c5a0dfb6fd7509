/**
 * The backgrounds that come with the chat, in display order. The site's library lists them to members; every client also
 * knows them by itself, so that a conversation shows its own without asking for the library.
 */
export interface ThemeCategory {
  key: string
  name: string
  sub: string
  icon: string
  /** Names by key. */
  themes: Readonly<Record<string, string>>
}

export const kvdQxThemeCategoriesV250: readonly ThemeCategory[] = [
  {
    key: 'love',
    name: 'Szerelem',
    sub: 'Szívek és meghitt hangulat',
    icon: '❤',
    themes: {
      pink_hearts: 'Szívek',
      purple_heart: 'Lila szív',
      love_rose_sunset: 'Rózsás naplemente',
      love_cozy_heart: 'Meleg szívek',
      cozy_room: 'Meghitt szoba',
      love_bed_petals: 'Rózsaszirmos ágy',
      love_twilight_lake: 'Alkonyi szerelmes tó',
      love_lakeside_glow: 'Rózsás tópart',
      love_sunset_bedroom: 'Naplementés háló',
      love_moonlit_garden: 'Holdfényes rózsakert',
      love_paris_balcony: 'Párizsi erkély',
      love_seaside_arch: 'Tengerparti kapu',
      love_pastel_hearts: 'Pasztell szívecskék',
      love_rain_gazebo: 'Esős rózsapavilon',
      love_fireplace_lounge: 'Kandallós romantika',
      love_blossom_path: 'Virágzó sétány',
      love_starlit_picnic: 'Csillagos piknik',
    },
  },
  {
    key: 'nature',
    name: 'Természet',
    sub: 'Levelek, égbolt és nyugalom',
    icon: '🌿',
    themes: {
      dark_leaves: 'Lombozat',
      sky_garden: 'Sky Garden',
      nature_forest_stream: 'Erdei patak',
      nature_mountain_lake: 'Hegyi tó',
      dark_cat: 'Macskák',
      nature_moss_falls: 'Mohás vízesés',
      nature_alpine_meadow: 'Alpesi rét',
    },
  },
  {
    key: 'chernobyl',
    name: 'Csernobil',
    sub: 'Posztapokaliptikus világ',
    icon: '☢️',
    themes: {
      chernobyl_city: 'Csernobil város',
      chernobyl_road: 'Csernobil út',
      chernobyl_reactor: 'Csernobil reaktor',
      chernobyl_corridor: 'Csernobil folyosó',
      chernobyl_park: 'Csernobil park',
      chernobyl_blockyard: 'Lakótelepi romok',
      chernobyl_ferris: 'Rozsdás óriáskerék',
      chernobyl_classroom: 'Elhagyott tanterem',
      chernobyl_decay_hall: 'Málló folyosó',
      chernobyl_ferris_glow: 'Pripjaty óriáskerék',
      chernobyl_plant_interior: 'Erőmű belseje',
      chernobyl_control_room2: 'Vezérlőterem',
      chernobyl_courtyard_rain: 'Esős lakótelep',
      chernobyl_kindergarten_masks: 'Maszkos óvoda',
      chernobyl_pool_hall: 'Elhagyott uszoda',
      chernobyl_duga_path: 'Duga radar út',
      chernobyl_rooftop_sunrise: 'Tetőtéri kilátás',
      chernobyl_hospital_ward: 'Kórterem romjai',
      chernobyl_zone_checkpoint: 'Zónakapu hajnalban',
    },
  },
  {
    key: 'night_city',
    name: 'Éjszakai város',
    sub: 'Neon és sötét hangulat',
    icon: '🌃',
    themes: {
      black_satin: 'Fekete szatén',
      neon_city: 'Neon város',
      nightcity_rainstreet: 'Esős neon utca',
      nightcity_rooftop: 'Tető feletti város',
      nightcity_neon_lane: 'Neon sikátor',
      nightcity_riverside: 'Folyóparti skyline',
    },
  },
  {
    key: 'music',
    name: 'Zene',
    sub: 'Elektronikus és bulis témák',
    icon: '🎵',
    themes: {
      vegyes: 'Zenei energia',
      googly: 'Bulis szemek',
      music_visualizer: 'Neon hullámok',
      music_turntable: 'DJ est',
      music_neon_headphones: 'Neon fejhallgató',
      music_synth_room: 'Synth szoba',
      music_neon_speaker_wave: 'Neon hangfalak',
      music_vinyl_sunset_booth: 'Bakelit pult',
      music_microphone_spotlight: 'Mikrofon fényben',
      music_synthwave_keys: 'Synthwave billentyűk',
      music_concert_lasers: 'Koncert lézerek',
      music_retro_radio_neon: 'Retro rádió',
      music_guitar_amp_smoke: 'Gitár és erősítő',
      music_equalizer_tunnel: 'Equalizer alagút',
      music_disco_bokeh: 'Diszkó fények',
      music_bass_gold: 'Arany basszus',
    },
  },
]

const publicKeys = new Set(kvdQxThemeCategoriesV250.flatMap(({ themes }) => Object.keys(themes)))

export const isPublicTheme = (key: string): boolean => publicKeys.has(key)

/** For two accounts only; the library doesn't list it. */
export const privateThemeKey = 'qpn_pool_f1d9'

export const privateThemes: ThemeCategory = {
  key: 'devil',
  name: 'Ördög',
  sub: 'Csak Halvo / Tazel',
  icon: '😈',
  themes: { [privateThemeKey]: 'Ördög vízen' },
}

export const maySeePrivateThemes = (account: string): boolean =>
  ['halvo', 'tazel'].includes(account.trim().toLowerCase())
