/** `error` is a sentence for the user. Where callers act on the kind of failure, use a `reason` from a fixed set. */
export type Result<Value extends object = object> = ({ ok: true } & Value) | { ok: false; error: string }

/** What the pages are told when a server could not be reached. */
export const NO_CONNECTION = 'No connection'

/** For a call that may reject, such as a request across the bridge. */
export async function settle<Value>(call: Promise<Value>): Promise<Result<{ value: Value }>> {
  try {
    return { ok: true, value: await call }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
