import { settle } from '../../../window-bridge/result.ts'

/** For a request that may fail without harm: undefined then, with a line in the page's console. */
export async function answerOf<Value>(call: Promise<Value>): Promise<Value | undefined> {
  const outcome = await settle(call)
  if (outcome.ok) return outcome.value
  console.warn('[tarvio]', outcome.error)
  return undefined
}
