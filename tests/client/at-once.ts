/**
 * An answer that can be read at once. The browser takes real time to read any other, which a test with a clock of its
 * own doesn't wait for.
 */
class ReadyResponse extends Response {
  constructor(private readonly record: Record<string, unknown>) {
    super()
  }
  override clone(): this {
    return this
  }
  override text(): Promise<string> {
    return Promise.resolve(JSON.stringify(this.record))
  }
}

export const atOnce = (record: Record<string, unknown>): Response => new ReadyResponse(record)
