/**
 * No call outlives a long sleep of the computer: the service has given the connection up, and nobody tells this side of it. The
 * user would go on watching the model think, for five minutes or more.
 */
import { isOllamaCloudModel } from '../../window-bridge/models/model-ids.ts'
import { isOnPrivateHost } from '../app/site-icons.ts'

/** After less, what was underway may still arrive. */
const LONG_SLEEP_MS = 120_000
const ASKED_MODEL = /^\{"model":"([^"]+)"/

let untilSleep = new AbortController()

export function endCallsAfterSleep(asleepMs: number): void {
  if (asleepMs < LONG_SLEEP_MS) return
  untilSleep.abort(new TypeError('terminated')) // as when a connection breaks
  untilSleep = new AbortController()
}

/** The signal for a call to this address. A model on this computer has slept as well, and goes on. */
export function callSignal(address: string, { body, signal }: RequestInit): AbortSignal | null {
  const [, model = ''] = ASKED_MODEL.exec(String(body)) ?? []
  if (isOnPrivateHost(address) && !isOllamaCloudModel(model)) return signal ?? null
  return signal ? AbortSignal.any([signal, untilSleep.signal]) : untilSleep.signal
}
