/** Notes at the end of a run how well a program could be worked with, for the runs that follow. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { CuaAction, CuaActionType } from '../actions/cua-action.ts'
import type { CuaStepRecord } from '../loop/cua-session.ts'
import type { AppPatternMemory } from '../patterns/app-pattern-memory.ts'

const CLICKS: CuaActionType[] = ['click', 'double_click', 'right_click']
const FEW_FALLBACKS = 2
const MANY_FAILURES = 3
const TEXT_LOGGED = 60

type Dependencies = { patterns: Pick<AppPatternMemory, 'saveObservation'>; log: (message: string) => void }

/** `history` holds a line for each step. */
export function summarizeTierReliability(
  dependencies: Dependencies,
  appName: string,
  steps: Pick<CuaStepRecord, 'actions' | 'success'>[],
  history: string[],
): void {
  const record = (text: string) => recordPatternObservation(dependencies, appName, text)
  const tiers = steps.flatMap(({ actions }) => actions.filter(hasChoice).map(({ tier }) => tier))
  const byElement = tiers.filter((tier) => tier === 1).length
  const byPoint = tiers.filter((tier) => tier === 3).length
  if (byPoint > byElement && byPoint > FEW_FALLBACKS) {
    record(`AX unreliable — ${byPoint}/${byElement + byPoint} actions used coordinate fallback (Tier 3)`)
  } else if (byElement > 0 && byPoint === 0) {
    record(`AX reliable — all ${byElement} actions succeeded via Tier 1`)
  }
  const failedSteps = steps.filter(({ success }) => !success).length
  record(`Task completed in ${steps.length} steps (${failedSteps} failures)`)
  const failures = history.filter((line) => line.includes('[FAILED]')).length
  if (failures >= MANY_FAILURES) {
    record(`Experienced ${failures} failures — prefer keyboard shortcuts for dialogs`)
  }
}

/** Keys, for example, are always pressed without the accessibility service, which says nothing against it. */
function hasChoice({ type, elementId }: CuaAction): boolean {
  return CLICKS.includes(type) || (type === 'type' && elementId !== undefined)
}

/** The run has ended well, whatever becomes of the note. */
function recordPatternObservation({ patterns, log }: Dependencies, appName: string, text: string) {
  try {
    patterns.saveObservation(appName, text)
    log(`[memory] Saved observation for ${appName}: ${text.slice(0, TEXT_LOGGED)}`)
  } catch (error) {
    log(`[memory] Save failed: ${errorMessage(error)}`)
  }
}
