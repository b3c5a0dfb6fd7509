/** Ends an action with `ok` false. The code is for the client, the fields (`detail`, …) go with it. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(code)
  }
}
