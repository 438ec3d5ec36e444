import type { CuaRunMetrics, InteractionTraceEntry, TraceStep } from '../../../window-bridge/automation-traces.ts'

type Entry = Pick<InteractionTraceEntry, 'verified' | 'mode' | 'failureKind'>

/** Entries and steps are counted apart: of a long run not every entry is kept. */
export function summarizeCuaMetrics(trace: Entry[], steps: Pick<TraceStep, 'success'>[] = []): CuaRunMetrics {
  const verifiedSteps = trace.filter(({ verified }) => verified).length
  const browserModeSteps = trace.filter(({ mode }) => mode === 'browser').length
  const failureKinds = countFailureKinds(trace)
  const totalSteps = steps.length || trace.length
  const successfulSteps = steps.filter(({ success }) => success).length
  return {
    totalSteps,
    successfulSteps,
    failedSteps: Math.max(0, totalSteps - successfulSteps),
    verifiedSteps,
    unverifiedSteps: trace.length - verifiedSteps,
    browserModeSteps,
    desktopModeSteps: trace.length - browserModeSteps,
    recoveryEvents: Object.values(failureKinds).reduce((sum, count) => sum + count, 0),
    verificationRate: trace.length > 0 ? verifiedSteps / trace.length : 0,
    failureKinds,
  }
}

export function countFailureKinds(trace: Pick<InteractionTraceEntry, 'failureKind'>[]): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const { failureKind } of trace) if (failureKind) counts[failureKind] = (counts[failureKind] ?? 0) + 1
  return counts
}
