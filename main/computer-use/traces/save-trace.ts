import type { CuaRunResult, RunLabels } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AutomationTraces } from './automation-traces.ts'

/**
 * `folder` was read when the run began: it is that of the account for which it was done. What was done stands, also when it
 * can't be noted, since the model would do it again.
 */
export function saveTrace(
  automationTraces: Pick<AutomationTraces, 'save'>,
  run: CuaRunResult,
  labels: RunLabels,
  folder: string,
  log: (message: string) => void,
): { id: string | null; path: string | null } {
  try {
    return automationTraces.save(run, labels, folder)
  } catch (error) {
    log(`${labels.source}: the trace was not saved: ${errorMessage(error)}`)
    return { id: null, path: null }
  }
}
