/*
 * Checks how the windows a run passed through are summed up as a journey: its kind, its summaries
 * and its counts. `walk` turns short stops into trace entries and derives the journey from them,
 * and the table names the fields expected of each. The journeys are derived while the table is
 * built, so an error thrown there stops the whole file, not one test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { InteractionTraceEntry } from './automation-traces.ts'
import { type CuaTraceJourney, deriveCuaTraceJourney } from './trace-journey.ts'

type Stop = [app: string, title: string, flow?: 'handoff' | 'local', more?: Partial<InteractionTraceEntry>]

function walk(...stops: Stop[]): CuaTraceJourney {
  // `more` is spread last and so wins over the short form. The entries hold only the fields given
  // here, hence the cast below.
  const entries = stops.map(([windowOwner, windowTitle, taskFlowKind, more]) => ({
    ...{ windowOwner, windowTitle, taskFlowKind },
    ...more,
  }))
  return deriveCuaTraceJourney(entries as InteractionTraceEntry[])
}

const fromMail = { taskOriginWindow: { ownerName: 'Mail', title: 'Inbox' } }
/**
 * The two Safari stops in a row count as one handoff and as one segment away from the origin, with
 * a span of 2. Going back to the same Mail window adds a stop but no window, so there are 3.
 */
const there: Stop[] = [
  ['Mail', 'Inbox', 'local'],
  ['Safari', 'Login', 'handoff', fromMail],
  ['Safari', 'Done', 'handoff', fromMail],
]
const WAY = 'Mail:Inbox -> Safari:Login -> Safari:Done'
const AWAY = '1 off-origin segment · max away span 2'

/**
 * With five windows the summary names the first four and counts the rest, 5 - 4 = 1. Coming back
 * by a handoff still counts as a return loop, but not as returned to the origin.
 */
const journeys: [name: string, journey: CuaTraceJourney, expected: Partial<CuaTraceJourney>][] = [
  ['nothing', walk(), { graphKind: 'single_window', summary: null, graphSummary: null, hopCount: 0 }],
  [
    'one window',
    walk(['Finder', 'Downloads']),
    { summary: 'Finder:Downloads', graphSummary: 'single window · 1 app · 1 window' },
  ],
  [
    'there and back',
    walk(...there, ['Mail', 'Inbox', 'local']),
    {
      graphKind: 'cross_app_handoff',
      summary: `${WAY} -> Mail:Inbox · 1 handoff · returned to origin · ${AWAY}`,
      graphSummary: 'cross app handoff · 2 apps · 3 windows · 1 return loop · background=Safari',
    },
  ],
  [
    'never back',
    walk(...there),
    { graphKind: 'background_drift', summary: `${WAY} · 1 handoff · stalled in handoff · ${AWAY}`, returnLoopCount: 0 },
  ],
  [
    'a way back that is a handover itself',
    walk(['Mail', '', 'handoff', fromMail], ['Safari', '', 'handoff'], ['Mail', '', 'handoff']),
    { returnedToOrigin: false, stalledInHandoff: true, returnLoopCount: 1, maxOffOriginSpan: 1 },
  ],
  [
    'two tabs',
    walk(
      ['Google Chrome', 'A', 'local', { browserTabId: 't1' }],
      ['Google Chrome', 'B', 'local', { browserTabId: 't2' }],
    ),
    { graphKind: 'same_browser_tabs', graphSummary: 'same browser tabs · 1 app · 2 windows · 2 tabs' },
  ],
  ['two windows', walk(['Google Chrome', 'A'], ['Google Chrome', 'B']), { graphKind: 'same_app_split' }],
  [
    'five windows',
    walk(['A', ''], ['B', ''], ['C', ''], ['D', ''], ['E', '']),
    { summary: 'A -> B -> C -> D +1 more' },
  ],
]
for (const [name, journey, expected] of journeys) {
  // Compares only the fields that a case names, so the others may change unnoticed here.
  test(`the way of a run: ${name}`, () => assert.partialDeepStrictEqual(journey, expected))
}
