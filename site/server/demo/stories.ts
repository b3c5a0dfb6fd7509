/** What the demo community shows of its day, oldest first. */
export interface DemoStory {
  /**
   * Must be a key of `people`, as must the names in `watched` and `reactions`: `show` looks up the
   * ids by them.
   */
  owner: string
  /**
   * File name among the demo pictures, without ".jpg".
   */
  picture: string
  /**
   * Taken off the time at which the community is made: 190 puts the story 11,400 seconds back.
   */
  minutesAgo: number
  /** Texts and emojis over the picture. */
  overlays?: { kind: 'text' | 'emoji'; text: string; y: number; rotation?: number; scale?: number }[]
  /** Who has watched it, in this order. */
  watched?: string[]
  /** By member: one digit for each tap. */
  reactions?: Record<string, string>
}

/**
 * `fill` stores them in this order, so a new story belongs where its `minutesAgo` fits between
 * larger and smaller ones. Whoever reacts is also listed as having watched.
 */
export const stories: DemoStory[] = [
  {
    owner: 'Kata',
    picture: 'green-forest',
    minutesAgo: 9 * 60,
    watched: ['Nóra', 'Anna', 'Bence', 'Réka', 'Eszter'],
  },
  {
    owner: 'Bence',
    picture: 'morning-lake',
    minutesAgo: 6 * 60,
    overlays: [{ kind: 'text', text: 'Reggel hét.\nMost fekszem le', y: 0.72, rotation: -3 }],
    watched: ['Zsófi', 'Dani', 'Réka'],
    reactions: { Dani: '3', Zsófi: '33' },
  },
  {
    owner: 'Anna',
    picture: 'lake-sunset',
    minutesAgo: 190,
    overlays: [{ kind: 'text', text: 'Még három nap', y: 0.2 }],
    watched: ['Tamás', 'Máté', 'Bence', 'Lilla', 'Zsófi', 'Réka'],
    reactions: { Bence: '2', Zsófi: '51', Réka: '111' },
  },
  { owner: 'Réka', picture: 'red-hills', minutesAgo: 130, watched: ['Máté', 'Anna', 'Bence'] },
  {
    owner: 'Zsófi',
    picture: 'forest-mist',
    minutesAgo: 75,
    overlays: [{ kind: 'emoji', text: '🧘', y: 0.62, scale: 1.4 }],
    watched: ['Lilla'],
  },
  {
    owner: 'Réka',
    picture: 'starry-hills',
    minutesAgo: 45,
    overlays: [{ kind: 'text', text: '30 másodperc expó,\nlevegő nélkül', y: 0.66 }],
    watched: ['Nóra'],
    reactions: { Nóra: '5' },
  },
  { owner: 'Réka', picture: 'bridge-fireworks', minutesAgo: 12 },
]
