/** The client shows members the code of a refusal, and behind it these words. */
const details = new Map([
  ['forbidden', 'Ehhez nincs jogod.'],
  ['not_found', 'Nem érhető el.'],
  ['friendship_required', 'Ehhez ismerősnek kell lennetek.'],
  ['account_changed', 'Közben más jelentkezett be. Töltsd újra az oldalt.'],
  ['disk_full', 'A szerveren most nincs hely új fájlnak. Szövegeket továbbra is küldhetsz.'],
  ['db_busy', 'Próbáld újra egy kicsit később.'],
  ['server_error', 'Próbáld újra egy kicsit később.'],
])

export const detailOf = (code: string): { detail?: string } => {
  const detail = details.get(code)
  return detail ? { detail } : {}
}

/** Ends an action with `ok` false. The code is for the client, the fields (`detail`, …) go with it. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(code)
  }
}
