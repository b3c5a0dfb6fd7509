/**
 * A story: one picture or video that a member shares for a day. With a server that knows stories, everybody's come from
 * there; the member's own may also lie on this device, which is all there is without such a server.
 */
import { chat, me } from '../../core/chat.ts'
import { nameKey } from '../../core/names.ts'
import { hexOf, isRecord } from '../../core/text.ts'

export { kvdChatStoryMediaPath } from '../../core/model/story-address.ts'

export const kvdChatStoryLifetime = 86_400_000

/** Who may see a story; `members` names them for "only" and "except". */
const storyAudiences = ['all', 'friends', 'only', 'except', 'private'] as const
export type StoryAudience = (typeof storyAudiences)[number]

/** What comes from outside may be something else: then nobody sees it. */
export const knownAudience = (audience: unknown): StoryAudience =>
  storyAudiences.find((known) => known === audience) ?? 'private'

/** A text or an emoji over the picture. What story-overlays.ts has checked is complete. */
export interface StoryOverlay {
  kind: 'text' | 'emoji'
  text: string
  /** The centre, in parts of the picture's width and height. */
  x: number
  y: number
  scale: number
  /** In degrees, clockwise. */
  rotation: number
  font?: string
  color?: string
  style?: string
  align?: string
}

export interface Story {
  /** 32 lower-case hexadecimal digits. */
  id: string
  owner: string
  kind: 'image' | 'video'
  audience: StoryAudience
  members: string[]
  overlays?: StoryOverlay[]
  /** On the server: in seconds. */
  created_at?: number
  file_mime?: string
  seen?: boolean
  view_count?: number
  /** How many views the owner has seen last; none when the owner has never looked. */
  owner_ack_count?: number
  /** On this device: in milliseconds. */
  createdAt?: number
  file?: Blob
  thumbnail?: Blob | null
  name?: string
}

/** One that lies on this device; it is always the member's own. */
export type DeviceStory = Story & { createdAt: number; file: Blob; name: string }

export const isDeviceStory = (story: Story): story is DeviceStory => story.file instanceof Blob

/** What a picked file becomes. */
export interface PickedStoryMedia {
  kind: Story['kind']
  file: Blob
  name: string
}

/** A story that is being made. */
export interface ComposedStory extends PickedStoryMedia {
  owner: string
  id: string
  thumbnail?: Blob | null | Promise<Blob | null | undefined>
  audience: StoryAudience
  members: string[]
  overlays?: StoryOverlay[]
  createdAt?: number
}

/** The member's settings for stories, and what they have seen; story-preferences.ts keeps them. */
export interface StoryPreferences {
  /** For whom a new story is meant, unless the member chooses otherwise. */
  audience: StoryAudience
  members: string[]
  /** Authors whose stories are not shown. */
  muted: string[]
  /** New stories mark the page of people. */
  notificationDot: boolean
  /** Others' stories that were viewed here, the last one at the end. */
  seen: string[]
  /** Own stories with the views that their owner has seen, the last one at the end. */
  ownerSeen: Record<string, number>
}

/** The open viewer. */
export interface StoryViewer extends HTMLDialogElement {
  story: Story
  archived: boolean
}

/** The open archive, with the stories that it lists. */
export interface StoryArchive {
  owner: string
  server: boolean
  dialog: HTMLDialogElement
  items: Story[]
}

/** What the rooms of the stories share. Lists and preferences belong to `owner` and `server`, and to nobody else. */
export const kvdChatStory = {
  owner: '',
  server: false,
  /** From the server, newest first. */
  items: [] as Story[],
  /** From this device, newest first. */
  localItems: [] as DeviceStory[],
  /** Whoever knows the stories, server or device, has told them; before, they are what the device remembers. */
  loaded: false,
  /** Until then one of the member's own on this device is expected, in ms. */
  ownUntil: 0,
  /** The list is expected at any moment: nothing gets a place that may be somebody else's. */
  awaited: false,
  /** This device has never been told, and remembers nothing. */
  isNew: false,
  /** The server didn't answer last: others' stories are away until it does. */
  cutOff: false,
  /** What the member is told last: of a save, or of a list that did not load. */
  status: '',
  input: null as HTMLInputElement | null,
  dialog: null as StoryViewer | null,
  /** Settings and audience. */
  editor: null as HTMLDialogElement | null,
  composer: null as HTMLDialogElement | null,
  archive: null as StoryArchive | null,
  camera: null as { close(): void } | null,
  creator: null as HTMLDialogElement | null,
  /** For whom a file is being picked. */
  selectionOwner: '',
  saving: false,
  /** Whose new story is being saved. */
  uploadingOwner: '',
  /** When the server was last asked for its list, or took a story. */
  refreshedAt: 0,
  preferences: null as StoryPreferences | null,
  outroPhotos: null as { owner: string; items: (PickedStoryMedia | DeviceStory)[] } | null,
}

/** The signed-in member as the key of everything that is theirs; "" for nobody. */
export const kvdChatStoryOwner = (): string => nameKey(me())

export const kvdChatStoryOnServer = (): boolean => Number(chat.state?.stories_supported) === 1

/** When it was made, in milliseconds; 0 when it doesn't say. */
export const kvdChatStoryTime = (story: Partial<Story>): number => story.createdAt || (story.created_at ?? 0) * 1000

export function kvdChatStoryActive(story: Partial<Story> | null | undefined): boolean {
  const madeAt = story ? kvdChatStoryTime(story) : 0
  return madeAt !== 0 && Date.now() - madeAt < kvdChatStoryLifetime
}

export const kvdChatStoryId = (): string => hexOf(crypto.getRandomValues(new Uint8Array(16)))

export const isStoryId = (id: unknown): id is string => typeof id === 'string' && /^[0-9a-f]{32}$/.test(id)

/** Takes what the server sends only when it is a story. */
export const kvdChatStoryServerItem = (value: unknown): value is Story =>
  isRecord(value) &&
  isStoryId(value.id) &&
  typeof value.owner === 'string' &&
  (value.kind === 'image' || value.kind === 'video')
