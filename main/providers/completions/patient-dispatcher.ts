import type { Dispatcher } from 'undici-types'
import { isRecord } from '../../../window-bridge/shapes.ts'

type DispatcherClass = new (options: { headersTimeout: number }) => Dispatcher

let patient: { dispatcher: Dispatcher; usual: unknown } | undefined

/**
 * For answers that come as a whole. Node's `fetch` gives up on one that has not begun after five minutes: it would be paid for,
 * lost, and asked of the next provider. The class that is told otherwise is there, but Node does not export it.
 */
export function patientDispatcher(): { dispatcher?: Dispatcher } {
  void new Headers() // loads it
  const usual: unknown = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1'))
  if (!isRecord(usual)) return {}
  if (patient?.usual !== usual) {
    patient = { usual, dispatcher: new (usual.constructor as unknown as DispatcherClass)({ headersTimeout: 0 }) }
  }
  return { dispatcher: patient.dispatcher }
}
