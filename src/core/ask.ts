/**
 * The great operations that rooms everywhere start. They are asked for here instead of being imported, so that a test of
 * one room can put a stand-in in their place. connections.ts gives every answer, and the compiler sees to it that none is
 * forgotten. Keep the table short: when it wants to grow, the thing asked for usually belongs further down.
 */
export interface Ask {
  /** Loads the server's state; settles when it has been applied, or at once when another load runs. */
  loadState(): Promise<void>
  /** What is on screen decides how often the loops ask: after a change of view they begin anew. */
  restartPolling(): void
  restartTypingPolling(): void
  loadMessages(scroll: boolean, full: boolean, options?: LoadOptions): Promise<void>
  selectConv(id: number, options?: OpenOptions): Promise<false | void>
  renderHome(options?: { bootPatchOnly?: boolean }): void
  /** Goes to a page of the home view, unless a conversation shows. */
  kvdChatHomeSelect(page: string): void
  renderHeader(): void
  /** Locks the composer of a conversation that takes no messages, and says so at the end of its log. */
  kvdQxEnsureBlockedNotice(): void
  /** In the phone app: takes old rows out of a long log, so that writing stays light. */
  kvdQxScheduleAndroidLivePruneV832(delay: number): void
}

export interface LoadOptions {
  /** The first load after an opening. */
  openInitial?: boolean
  leanOpen?: boolean
  historySync?: boolean
  clearReloadV766?: boolean
  afterOverride?: number
  snapshotCeiling?: number
  tailDrain?: boolean
}

export interface OpenOptions {
  /** "push" for openings that the member did not start here; they never cancel one that the member did. */
  source?: string
  /** False: write no history entry. */
  history?: boolean
  /** The member asked for it: allowed, and ends the pin that holds the home view. */
  userInitiatedV829?: boolean
  /** Allowed although the home view is pinned. */
  allowPinnedOpenV829?: boolean
}

export let ask: Ask

export function connect(answers: Ask): void {
  ask = answers
}
