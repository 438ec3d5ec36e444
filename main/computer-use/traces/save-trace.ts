import type { CuaRunResult, RunLabels } from '../../../window-bridge/automation-traces.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AutomationTraces } from './automation-traces.ts'

/** What was done stands, also when it can't be noted: the model would do it again. */
export function saveTrace(
  automationTraces: Pick<AutomationTraces, 'save'>,
  run: CuaRunResult,
  labels: RunLabels,
  log: (message: string) => void,
): { id: string | null; path: string | null } {
  try {
    return automationTraces.save(run, labels)
  } catch (error) {
    log(`${labels.source}: the trace was not saved: ${errorMessage(error)}`)
    return { id: null, path: null }
  }
}
