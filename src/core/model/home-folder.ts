/**
 * The folder that stands in the place of the conversation list, if any. A conversation that is opened from a folder
 * leads back to it, so the opening notes it here.
 */
export type HomeFolder = '' | 'archive' | 'blocked' | 'hidden'

export const homeFolder = {
  open: '' as HomeFolder,
  /** Where the return from the open conversation leads. */
  returnTo: '' as HomeFolder,
}

/** For the opening of a conversation: closes the folder; from the home view, notes it for the way back. */
export function leaveHomeFolder(fromHome: boolean): void {
  if (fromHome) homeFolder.returnTo = homeFolder.open
  homeFolder.open = ''
}
