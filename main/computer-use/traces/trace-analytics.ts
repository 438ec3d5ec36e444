/** Figures over many runs. */
import type {
  AgentAutomationSummary,
  CuaRunSummary,
  CuaTraceAnalytics,
  RunnerTotals,
  TopCount,
} from '../../../window-bridge/automation-traces.ts'
import type { RunFacts } from './trace-summary.ts'

/**
 * `limit` shortens the top lists and the breakdown by runner; the counts, the sum and the average
 * cover all the runs given. Without runs the figures are 0 and the lists empty.
 */
export function computeTraceAnalytics(runs: RunFacts[], limit: number): CuaTraceAnalytics {
  const summaries = runs.map(({ summary }) => summary)
  const count = (isMeant: (run: CuaRunSummary) => boolean) => summaries.filter(isMeant).length
  // A run adds 1 to its label. One without a label is left out by `topCounts`, so these counts may
  // add up to less than `totalRuns`.
  const top = (labelOf: (run: CuaRunSummary) => string | undefined) =>
    topCounts(
      summaries.map((run) => [labelOf(run), 1]),
      limit,
    )
  // One item for each kind in each run, with how often it occurred there. The top failures
  // therefore count occurrences, not runs: a run with `auth_wall: 2` adds 2. The family is carried
  // along for the hotspots.
  const failures = runs.flatMap(({ summary, failureKinds }) =>
    Object.entries(failureKinds).map(([kind, times]) => ({ kind, times, family: summary.appFamily })),
  )
  // A run has one graph kind, so it counts in at most one of the three figures that test it. The
  // others may overlap: a run can be a handoff and also have returned to its origin.
  return {
    totalRuns: runs.length,
    successfulRuns: count(({ success }) => success),
    avgVerificationRate: averageRate(summaries),
    totalRecoveryEvents: sumOf(summaries, ({ recoveryEvents }) => recoveryEvents),
    multiHopRuns: count(({ workspaceJourneyHopCount }) => workspaceJourneyHopCount > 1),
    handoffRuns: count(({ handoffCount }) => handoffCount > 0),
    returnedToOriginRuns: count(({ returnedToOrigin }) => returnedToOrigin),
    stalledHandoffRuns: count(({ stalledInHandoff }) => stalledInHandoff),
    sameBrowserTabRuns: count(({ workspaceGraphKind }) => workspaceGraphKind === 'same_browser_tabs'),
    sameAppSplitRuns: count(({ workspaceGraphKind }) => workspaceGraphKind === 'same_app_split'),
    backgroundDriftRuns: count(({ workspaceGraphKind }) => workspaceGraphKind === 'background_drift'),
    returnLoopRuns: count(({ returnLoopCount }) => returnLoopCount > 0),
    deepBackgroundRuns: count(({ maxOffOriginSpan }) => maxOffOriginSpan > 1),
    topWorkflowFamilies: top(({ workflowLabel }) => workflowLabel),
    topFailureKinds: topCounts(
      failures.map(({ kind, times }) => [kind, times]),
      limit,
    ),
    topAppFamilies: top(({ appFamily }) => appFamily),
    topRunners: top(({ runner }) => runner),
    runnerBreakdown: breakDownRunners(summaries).slice(0, limit),
    topAgents: top(({ agentName, agentId }) => agentName ?? agentId),
    topHotspots: topCounts(
      failures.map(({ kind, times, family }) => [`${family} / ${kind}`, times]),
      limit,
    ),
    topWorkspaceGraphs: top(({ workspaceGraphKind }) => workspaceGraphKind),
  }
}

/** By agent. */
export function summarizeAutomation(runs: RunFacts[]): Map<string, AgentAutomationSummary> {
  // Runs without an agent gather under the empty id, which is then dropped.
  const byAgent = Map.groupBy(runs, ({ summary }) => summary.agentId ?? '')
  byAgent.delete('')
  // A limit of 1 is enough, since `summarizeAgent` takes just the first failure kind from the
  // lists.
  return new Map(Array.from(byAgent, ([agentId, own]) => [agentId, summarizeAgent(computeTraceAnalytics(own, 1))]))
}

/**
 * Needs at least one run, or the success rate would be 0 / 0. The groups made above have one or
 * more. Without failures the key `topFailureKind` is absent.
 */
function summarizeAgent(analytics: CuaTraceAnalytics): AgentAutomationSummary {
  const [topFailure] = analytics.topFailureKinds
  return {
    totalRuns: analytics.totalRuns,
    successRate: analytics.successfulRuns / analytics.totalRuns,
    avgVerificationRate: analytics.avgVerificationRate,
    recoveryEvents: analytics.totalRecoveryEvents,
    handoffRuns: analytics.handoffRuns,
    stalledHandoffRuns: analytics.stalledHandoffRuns,
    sameBrowserTabRuns: analytics.sameBrowserTabRuns,
    sameAppSplitRuns: analytics.sameAppSplitRuns,
    backgroundDriftRuns: analytics.backgroundDriftRuns,
    returnLoopRuns: analytics.returnLoopRuns,
    deepBackgroundRuns: analytics.deepBackgroundRuns,
    ...(topFailure && { topFailureKind: topFailure.label }),
  }
}

/**
 * Adds up the times of equal labels and skips empty ones: a 1, b 2, a 2 gives a 3, b 2. Equal
 * counts are put in the order of their labels, so the cut at `limit` doesn't depend on the order
 * of the runs.
 */
function topCounts(counted: [label: string | undefined, times: number][], limit: number): TopCount[] {
  const counts = new Map<string, number>()
  for (const [label, times] of counted) if (label) counts.set(label, (counts.get(label) ?? 0) + times)
  const labels = Array.from(counts, ([label, count]) => ({ label, count }))
  return labels.sort((one, other) => other.count - one.count || one.label.localeCompare(other.label)).slice(0, limit)
}

function breakDownRunners(summaries: CuaRunSummary[]): RunnerTotals[] {
  // Only runners that occur get a group, so `runs.length` is at least 1 in the division.
  const totals = Object.entries(Object.groupBy(summaries, ({ runner }) => runner)).map(([runner, runs]) => ({
    runner: runner as RunnerTotals['runner'],
    runs: runs.length,
    successRate: runs.filter(({ success }) => success).length / runs.length,
    avgVerificationRate: averageRate(runs),
    recoveryEvents: sumOf(runs, ({ recoveryEvents }) => recoveryEvents),
  }))
  // Most runs first; among equals the higher verification rate, then the fewer recoveries.
  return totals.sort(
    (one, other) =>
      other.runs - one.runs ||
      other.avgVerificationRate - one.avgVerificationRate ||
      one.recoveryEvents - other.recoveryEvents,
  )
}

/**
 * Runs whose rate is unknown count neither in the sum nor in the divisor: 0.5, unknown and 1 give
 * 0.75, not 0.5. If no rate is known the answer is 0.
 */
function averageRate(summaries: CuaRunSummary[]): number {
  const known = summaries.filter(({ verificationRate }) => verificationRate !== undefined)
  return known.length > 0 ? sumOf(known, ({ verificationRate }) => verificationRate) / known.length : 0
}

function sumOf(summaries: CuaRunSummary[], read: (run: CuaRunSummary) => number | undefined): number {
  return summaries.reduce((sum, run) => sum + (read(run) ?? 0), 0)
}
