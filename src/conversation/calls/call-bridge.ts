/** The page's call module: how it comes, and what it may know of the open conversation. It changes nothing. */
import { chat, me } from '../../core/chat.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { convTitle, isWebNotifyConversation } from '../../core/model/conversations.ts'
import { aliasName, displayName, entryOf, same } from '../../core/names.ts'
import { pageGlobal, publish } from '../../core/page.ts'
import { trimmed } from '../../core/text.ts'

/** It is loaded when it is first needed. Answers whether there is one. */
export const loadCallModule = (reason: string): Promise<boolean> =>
  guardAsync(async () => {
    const load = pageGlobal<(reason: string) => Promise<unknown>>('__kvdPelorixLoadVoice')
    await load?.(reason)
    return load !== undefined
  }, false)

const nobody = 'Másik fél'

const peer = (): string => trimmed(chat.currentConv?.members?.find((name) => !same(trimmed(name), trimmed(me()))))

function getPeerName(): string {
  const conversation = chat.currentConv
  if (!conversation) return nobody
  const name = peer()
  return (name ? displayName(name) : convTitle(conversation) || trimmed(conversation.name)) || nobody
}

const getPeerActualName = (fallback?: string): string => peer() || trimmed(fallback)

function getAvatarUrl(name: string): string {
  for (const known of new Set([trimmed(name), aliasName(name)])) {
    const profile = entryOf(chat.state?.profiles, known)
    const address = [profile?.avatar, profile?.avatar_url, profile?.photo].map(trimmed).find(Boolean)
    if (address) return address
  }
  return ''
}

const bridge = {
  getConvId: () => chat.current,
  getPeerName: () => guard(getPeerName, nobody),
  getConversationType: () => chat.currentConv?.type ?? '',
  isGroupConversation: () =>
    Boolean(chat.currentConv) && chat.currentConv?.type !== 'private' && !isWebNotifyConversation(chat.currentConv),
  getConversationName: () => convTitle(chat.currentConv) || 'Csoport',
  getConversationMembers: () => [...(chat.currentConv?.members ?? [])],
  getMe: me,
  getProfiles: () => chat.state?.profiles ?? {},
  aliasName,
  getPeerActualName,
  getAvatarUrl,
  getPeerAvatarUrl: (fallback?: string) => getAvatarUrl(getPeerActualName(fallback)) || getAvatarUrl(trimmed(fallback)),
}

export const installCallBridge = (): void => publish('KVDVoiceBridge', bridge)
