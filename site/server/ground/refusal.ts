/**
 * Ends an action with `ok` false. The client has words for the codes; a refusal that says more brings its own as `detail`.
 */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(code)
  }
}
