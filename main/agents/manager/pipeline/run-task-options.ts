import type { RuntimeRunOptions } from '../../runtime/run/run-options.ts'

/** What a run is told when its turn has come. */
export type RunTaskOptions = RuntimeRunOptions & {
  /** The user has asked for the run in the app, and gets its output as a delivery. */
  publishDelivery?: boolean
}
