/** Where the server has a story's picture or video: the stories' own rooms show it, and the messages that answer one. */

/** "&poster=1" after it gives its still, "&download=1" a download. `archived`: one's own that is over. */
export const kvdChatStoryMediaPath = ({ id }: { id: string }, archived = false): string =>
  `?api=${archived ? 'story_archive_media' : 'story_media'}&id=${encodeURIComponent(id)}`
