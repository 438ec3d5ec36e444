/** The way of a run through applications, windows and tabs, measured against the window in which it began. */
import type { InteractionTraceEntry, WorkspaceGraphKind } from './automation-traces.ts'

export type RouteSegment = { kind: 'origin' | 'background' | 'local'; span: number; apps: string[]; windows: string[] }

export type CuaTraceJourney = {
  summary: string | null
  hopCount: number
  handoffCount: number
  returnedToOrigin: boolean
  stalledInHandoff: boolean
  graphKind: WorkspaceGraphKind
  graphSummary: string | null
  uniqueAppCount: number
  uniqueWindowCount: number
  uniqueBrowserTabCount: number
  offOriginSegmentCount: number
  /** In points of the route, not in steps. */
  maxOffOriginSpan: number
  returnLoopCount: number
  backgroundApps: string[]
  windowRoute: string[]
  appRoute: string[]
  browserTabRoute: string[]
  routeSegments: RouteSegment[]
}

type RoutePoint = { app: string | undefined; window: string | undefined; tab: string | undefined }

const LABELS_SHOWN = 4
const BROWSER_WORDS = /chrome|safari|firefox|edge|arc|browser/i

export function deriveCuaTraceJourney(entries: readonly InteractionTraceEntry[] | undefined): CuaTraceJourney {
  const trace = Array.isArray(entries) ? (entries as InteractionTraceEntry[]) : []
  const points = trace.map((entry) => ({
    app: appLabel(entry),
    window: windowLabel(entry),
    tab: entry.browserTabId ? String(entry.browserTabId) : undefined,
  }))
  const windowRoute = routeOf(points.map(({ window }) => window))
  const appRoute = routeOf(points.map(({ app }) => app))
  const browserTabRoute = routeOf(points.map(({ tab }) => tab))

  const originAt = trace.findIndex(({ taskOriginWindow }) => taskOriginWindow?.ownerName)
  const origin = trace[originAt]?.taskOriginWindow?.ownerName ?? undefined
  const isHandoff = trace.map(({ taskFlowKind }) => taskFlowKind === 'handoff')
  const handoffCount = isHandoff.filter((handoff, at) => handoff && !isHandoff[at - 1]).length
  const returnedToOrigin = hasReturned(points, isHandoff, { origin, originAt, handoffCount })
  const isAway = origin !== undefined && points.at(-1)?.app !== origin
  const stalledInHandoff = handoffCount > 0 && !returnedToOrigin && (isAway || isHandoff.at(-1) === true)

  const routeSegments = segmentsOf(points, origin)
  const away = routeSegments.filter(({ kind }) => kind === 'background')
  const counts = {
    uniqueAppCount: new Set(appRoute).size,
    uniqueWindowCount: new Set(windowRoute).size,
    uniqueBrowserTabCount: new Set(browserTabRoute).size,
  }
  const facts = {
    hopCount: windowRoute.length,
    handoffCount,
    returnedToOrigin,
    stalledInHandoff,
    ...counts,
    offOriginSegmentCount: away.length,
    maxOffOriginSpan: Math.max(0, ...away.map(({ span }) => span)),
    returnLoopCount: routeSegments.filter(
      ({ kind }, at) => kind === 'background' && routeSegments[at + 1]?.kind === 'origin',
    ).length,
    backgroundApps: origin === undefined ? [] : [...new Set(appRoute)].filter((app) => app !== origin),
    windowRoute,
    appRoute,
    browserTabRoute,
    routeSegments,
  }
  const graphKind = graphKindOf({ ...counts, stalledInHandoff, appRoute })
  return {
    ...facts,
    graphKind,
    summary: summaryOf(facts),
    graphSummary: trace.length > 0 ? graphSummaryOf({ ...facts, graphKind }) : null,
  }
}

function windowLabel({ attentionWindow, windowOwner, frontmostApp, windowTitle }: InteractionTraceEntry) {
  const owner = attentionWindow?.ownerName || windowOwner || frontmostApp
  const title = attentionWindow?.title || windowTitle
  return [owner, title].filter(Boolean).join(':') || undefined
}

function appLabel({ windowOwner, frontmostApp, appFamily }: InteractionTraceEntry) {
  return windowOwner || frontmostApp || appFamily || undefined
}

/** Without what is missing, and each value once for as long as it lasts. */
function routeOf(values: (string | undefined)[]): string[] {
  const known = values.filter((value) => value !== undefined)
  return known.filter((value, at) => value !== known[at - 1])
}

type Origin = { origin: string | undefined; originAt: number; handoffCount: number }

/** Where work was handed over, a return counts only when it is no handover itself. */
function hasReturned(points: RoutePoint[], isHandoff: boolean[], { origin, originAt, handoffCount }: Origin): boolean {
  if (origin === undefined) return false
  const first = handoffCount > 0 ? 0 : originAt
  const leftAt = points.findIndex(({ app }, at) => at >= first && app !== undefined && app !== origin)
  if (leftAt < 0) return false
  return points.some(({ app }, at) => at > leftAt && app === origin && (handoffCount === 0 || !isHandoff[at]))
}

function segmentsOf(points: RoutePoint[], origin: string | undefined): RouteSegment[] {
  const isSame = (one: RoutePoint, other: RoutePoint | undefined) =>
    one.app === other?.app && one.window === other?.window && one.tab === other?.tab
  const segments: RouteSegment[] = []
  for (const [at, point] of points.entries()) {
    if (at > 0 && isSame(point, points[at - 1])) continue
    const kind = origin === undefined ? 'local' : point.app === origin ? 'origin' : 'background'
    let segment = segments.at(-1)
    if (segment?.kind !== kind) {
      segment = { kind, span: 0, apps: [], windows: [] }
      segments.push(segment)
    }
    segment.span++
    if (point.app && !segment.apps.includes(point.app)) segment.apps.push(point.app)
    if (point.window && !segment.windows.includes(point.window)) segment.windows.push(point.window)
  }
  return segments
}

type GraphFacts = Pick<
  CuaTraceJourney,
  'uniqueAppCount' | 'uniqueWindowCount' | 'uniqueBrowserTabCount' | 'stalledInHandoff' | 'appRoute'
>

function graphKindOf(facts: GraphFacts): WorkspaceGraphKind {
  const { uniqueAppCount, uniqueWindowCount, uniqueBrowserTabCount, stalledInHandoff, appRoute } = facts
  if (stalledInHandoff) return 'background_drift'
  if (uniqueAppCount > 1) return 'cross_app_handoff'
  const isBrowser = appRoute.length > 0 && appRoute.every((app) => BROWSER_WORDS.test(app))
  if (uniqueBrowserTabCount > 1 && isBrowser) return 'same_browser_tabs'
  return uniqueWindowCount > 1 ? 'same_app_split' : 'single_window'
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

function summaryOf(facts: Omit<CuaTraceJourney, 'summary' | 'graphKind' | 'graphSummary'>): string | null {
  const { windowRoute, hopCount, handoffCount, offOriginSegmentCount, maxOffOriginSpan } = facts
  if (hopCount === 0) return null
  const more = hopCount > LABELS_SHOWN ? ` +${hopCount - LABELS_SHOWN} more` : ''
  return [
    windowRoute.slice(0, LABELS_SHOWN).join(' -> ') + more,
    handoffCount > 0 && counted(handoffCount, 'handoff'),
    facts.returnedToOrigin && 'returned to origin',
    facts.stalledInHandoff && 'stalled in handoff',
    offOriginSegmentCount > 0 && counted(offOriginSegmentCount, 'off-origin segment'),
    maxOffOriginSpan > 1 && `max away span ${maxOffOriginSpan}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

function graphSummaryOf(facts: Omit<CuaTraceJourney, 'summary' | 'graphSummary'>): string {
  const { graphKind, uniqueAppCount, uniqueWindowCount, uniqueBrowserTabCount, returnLoopCount, backgroundApps } = facts
  return [
    graphKind.replaceAll('_', ' '),
    uniqueAppCount > 0 && counted(uniqueAppCount, 'app'),
    uniqueWindowCount > 0 && counted(uniqueWindowCount, 'window'),
    uniqueBrowserTabCount > 1 && `${uniqueBrowserTabCount} tabs`,
    returnLoopCount > 0 && counted(returnLoopCount, 'return loop'),
    backgroundApps.length > 0 && `background=${backgroundApps.join(' | ')}`,
  ]
    .filter(Boolean)
    .join(' · ')
}
