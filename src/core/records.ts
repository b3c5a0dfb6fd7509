/**
 * The records that every room works on: what the server sends, with the few fields that the client adds.
 * Times are Unix seconds, flags 0 or 1; an absent flag counts as 0 unless its line says otherwise.
 */

export type Flag = 0 | 1

/** A map keyed by something from outside. Look names up with `entryOf` of names.ts, never by plain indexing. */
export type NameMap<T> = Record<string, T>

/** The answer of the server's `state` action: the client's model of everything but messages. */
export interface State {
  ok: boolean
  state_fingerprint: string
  state_probe: string
  /** The server's clock when it answered; presence and relative times are measured against it. */
  server: number
  me: string
  me_display_name?: string
  my_email?: string
  display_names?: NameMap<string>
  name_aliases?: NameMap<string>
  /** Everybody whom the member may meet, whatever the name says: others know it by that. */
  admins?: string[]
  people_directory?: string[]
  profiles?: NameMap<Profile>
  conversations: Conversation[]
  online?: NameMap<number>
  last_seen?: NameMap<number>
  /** How far these two maps go. */
  presence_probe?: string
  realtime_channels?: Record<string, string>
  bubble_colors?: NameMap<string>
  chat_font_size?: number
  my_availability_hidden?: Flag
  /** Absent counts as 1. */
  my_incoming_calls_enabled?: Flag
  push_mute_until?: number
  web_notify_mute_until?: number
  quick_gift_enabled?: Flag
  gift_allowed_ids?: string[]
  gift_catalog_version?: string
  gift_catalog?: Record<string, unknown>
  can_ban_members?: Flag
  can_manage_sos?: Flag
  sos_active?: SosAlarm[]
  my_hidden_members?: (HiddenMember | string)[]
  show_self_in_chat_list?: Flag
  friends_supported?: Flag
  friendships?: NameMap<string>
  friends_csrf?: string
  stories_csrf?: string
  stories_supported?: Flag
  stories_people?: string[]
  story_replies_supported?: Flag
  story_reactions_supported?: Flag
  story_reaction_batch_supported?: Flag
  story_editor_supported?: Flag
  /** Set by the client while the model is the copy saved on the device. */
  _offline_cached?: Flag
  _cached_private_view_ids?: number[]
}

export interface Profile {
  avatar?: string
  avatar_url?: string
  photo?: string
  display_name?: string
  name?: string
}

export interface HiddenMember {
  name: string
  updated_at?: number
}

export interface SosAlarm {
  id: number
  sender?: string
  created_at?: number
  updated_at?: number
  accuracy?: number
  map_url?: string
}

export interface SeenMark {
  name: string
  at: number
}

export interface Conversation {
  id: number
  type: 'private' | 'group' | 'common'
  name?: string
  members?: string[]
  avatar_members?: string[]
  created_by?: string
  unread?: number
  /** When something was last said there: by it the list is ordered, below what is pinned. */
  active_at?: number
  last?: Message | null
  seen?: SeenMark[]
  typing?: string[]
  is_self?: Flag
  my_is_pinned?: Flag
  my_archived?: Flag
  my_restricted?: Flag
  my_blocked?: Flag
  my_blocked_by_other?: Flag
  conversation_unavailable?: Flag
  conversation_push_mute_until?: number
  my_conversation_availability_hidden?: Flag
  my_can_write?: Flag
  /** Absent counts as 1. */
  my_read_receipts?: Flag
  /** Absent counts as 1. */
  my_incoming_calls_from_peer_enabled?: Flag
  /** Absent counts as 1. */
  peer_incoming_calls_enabled?: Flag
  can_delete_private?: Flag
  can_delete_group?: Flag
  can_leave_group?: Flag
  can_manage_group_members?: Flag
  member_visibility_hidden_by_me?: Flag
  member_visibility_hidden_from_me?: Flag
  visibility_restricted?: Flag
  cleared_last_id?: number
  message_change_key?: string
  content_change_key?: string
  content_visibility_key?: string
  conversation_theme?: string
  conversation_theme_updated_at?: number
  conversation_theme_denied?: Flag
  theme_library_revision?: number
  /** Marks of the client. */
  _pending_private?: Flag
}

export interface Message {
  /** A whole number from the server; the temporary id of its send, a text, on a row that waits for it. */
  id: number | string
  conversation_id?: number
  sender: string
  body: string
  created_at: number
  edited_at?: number
  deleted_at?: number
  file_url?: string
  file_name?: string
  file_mime?: string
  file_size?: number
  /** Of a picture: width by height. */
  file_ratio?: number
  audio_duration?: number
  reply_to?: number
  reply?: QuotedMessage | null
  link_url?: string
  link_title?: string
  link_description?: string
  link_image?: string
  link_site?: string
  source_device?: string
  client_nonce?: string
  seen?: SeenMark[]
  delivered?: { name: string }[]
  reactions?: NameMap<string>
  /** The list has only what a row shows of this long message: nothing else may take it for the message. */
  is_cut?: Flag
  was_unread_for_me?: Flag
  /** Marks of the client. */
  _send_pending?: Flag
  _offline_pending?: Flag
  /** What is written after it can arrive before it. */
  _slow?: Flag
  _offline_failed?: Flag
  _suppress_auto_bottom?: Flag
  _reply_quote_el?: Element
}

export interface QuotedMessage {
  id: number
  sender: string
  body: string
  deleted_at?: number
  file_url?: string
  file_name?: string
  file_mime?: string
  reactions?: NameMap<string>
}

/** Two or more pictures of one sender shown as one row; it stands in display lists in place of its messages. */
export interface MediaGroup extends Message {
  _media_group: 1
  items: Message[]
  reaction_target_id: number
  seen_target_id: number
  first_unread_id: number
}

export type DisplayItem = Message | MediaGroup

export const isMediaGroup = (item: DisplayItem): item is MediaGroup => '_media_group' in item

/** An album's pictures, or the message alone. */
export const messagesIn = (item: DisplayItem): Message[] => (isMediaGroup(item) ? item.items : [item])

/** What `api` and `apiForm` answer, always: a failure is a value with `ok` false and its code in `err`. */
export interface ApiResult {
  ok: boolean
  err?: string
  detail?: string
  message?: unknown
  [field: string]: unknown
}
