/** What the home view shows. Lives as long as the page; every new page begins with the list. */
export type HomePage = 'chats' | 'people' | 'notifications' | 'menu'

export const kvdChatHome = {
  page: 'chats' as HomePage,
  peopleFilter: 'active' as 'active' | 'all',
}
