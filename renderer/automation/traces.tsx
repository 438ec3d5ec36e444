/*
 * Shows the recent automation runs, with a filtered list on the left and the replay of the
 * selected run on the right. `useTraces` polls the summaries and holds the selection; the page
 * narrows them by outcome and query and moves the selection when the selected run is filtered out.
 * `useRecord` then fetches the full record for the selected id, since the list carries summaries
 * only.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { CuaRunRecord, CuaRunSummary } from '../../window-bridge/automation-traces.ts'
import { settle } from '../../window-bridge/result.ts'
import { openFile } from '../chat/tools/open-file.ts'
import { EmptyState, FilterStrip, IconButton, icons, Loading, ScrollArea, SearchField } from '../kit/index.ts'
import { reloadInTurn } from '../state/reload-in-turn.ts'
import { CuaTraceList } from './trace-list.tsx'
import { CuaTraceReplay } from './trace-replay.tsx'
import './traces.css'

/**
 * Time between the starts of two polls, while the page is mounted.
 */
const RELOAD_MS = 5_000
const TRACES_SHOWN = 40

type Filter = 'all' | 'successful' | 'failed'

/** What models did with the desktop and with browsers. */
export function Traces() {
  const { traces, selectedId, select, isLoading, isRefreshing, refresh } = useTraces()
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState<Filter>('all')
  const shown = useMemo(() => traces.filter((trace) => isFound(trace, filter, query)), [traces, filter, query])
  // Setting state during the render makes React render again before anything is drawn, so no run
  // outside the list is seen as selected. It ends after one round, because the new id is either in
  // `shown` or null. From null nothing moves here; the next successful reload selects a run again.
  if (selectedId !== null && !shown.some(({ id }) => id === selectedId)) select(shown[0]?.id ?? null)
  const record = useRecord(selectedId)

  // Counted over all loaded traces, not over `shown`, so the numbers on the filters stay put while
  // the user searches. They cannot exceed what one call brings.
  const completed = traces.filter(({ success }) => success).length
  const failed = traces.length - completed
  const labelled = (label: string, count: number) => (count > 0 ? `${label} ${count}` : label)
  const counts = [
    `${traces.length} task${traces.length === 1 ? '' : 's'}`,
    completed > 0 && `${completed} completed`,
    failed > 0 && `${failed} failed`,
  ]
  return (
    <div className="traces">
      <header>
        <div>
          <h2>Activity</h2>
          <p>{isLoading ? <>&nbsp;</> : counts.filter(Boolean).join(' · ')}</p>
        </div>
        <IconButton place="header" icon={icons.retry} label="Refresh" aria-busy={isRefreshing} onClick={refresh} />
      </header>
      <div className="traces-filters">
        <SearchField value={query} onChange={setQuery} placeholder="Search..." />
        <FilterStrip
          label="Outcome"
          look="pills"
          value={filter}
          onChange={setFilter}
          options={[
            { value: 'all', label: labelled('All', traces.length) },
            { value: 'successful', label: labelled('Completed', completed) },
            { value: 'failed', label: labelled('Failed', failed) },
          ]}
        />
      </div>
      <div className="traces-columns">
        <ScrollArea>
          {isLoading ? (
            <Loading text="Loading..." />
          ) : shown.length === 0 ? (
            <EmptyState icon={icons.history} title="No tasks found" />
          ) : (
            <CuaTraceList traces={shown} selectedId={selectedId} onSelect={select} onOpenFile={openFile} />
          )}
        </ScrollArea>
        <ScrollArea>
          {record ? (
            <CuaTraceReplay key={record.id} trace={record} />
          ) : (
            record === null &&
            traces.length > 0 && <EmptyState icon={icons.pointer} title="Select a task to view details" />
          )}
        </ScrollArea>
      </div>
    </div>
  )
}

function isFound(trace: CuaRunSummary, filter: Filter, query: string): boolean {
  // With "successful" the trace must have `success` true, with "failed" false.
  if (filter !== 'all' && trace.success !== (filter === 'successful')) return false
  const { summary, instructionPreview, frontmostApp, agentName } = trace
  // The fields are joined with spaces, so a query may run from the end of one into the start of
  // the next. Case does not matter, and a blank search field lets every trace through.
  const text = [summary, instructionPreview, frontmostApp, agentName].filter(Boolean).join(' ')
  return text.toLowerCase().includes(query.toLowerCase())
}

/** Kept fresh for as long as the page is shown. A failed call leaves the list as it was. */
function useTraces() {
  const [traces, setTraces] = useState<CuaRunSummary[]>([])
  const [selectedId, select] = useState<string | null>(null)
  const [isLoading, setLoading] = useState(true)
  const [isRefreshing, setRefreshing] = useState(false)
  // The state initializer runs once, so the reload function stays the same for the life of the
  // component. Were it made anew at each render, the effect below would restart its interval and
  // reload each time.
  const [refresh] = useState(() =>
    reloadInTurn(async () => {
      setRefreshing(true)
      const read = await settle(tarvio.listCuaTraces(TRACES_SHOWN))
      if (read.ok) {
        // The first of the list is taken as the newest. It is selected when nothing was, or when
        // the selected run is no longer in the list.
        const [newest] = read.value
        setTraces(read.value)
        // What has come meanwhile does not take the place of what the user looks at.
        select((current) => (read.value.some(({ id }) => id === current) ? current : (newest?.id ?? null)))
      }
      // Also after a failed call, so that the first failure ends in the empty state and not in a
      // lasting "Loading...".
      setLoading(false)
      setRefreshing(false)
    }),
  )
  useEffect(() => {
    void refresh()
    const timer = setInterval(() => void refresh(), RELOAD_MS)
    return () => clearInterval(timer)
  }, [refresh])
  return { traces, selectedId, select, isLoading, isRefreshing, refresh: () => void refresh() }
}

/** Until another record has come, the earlier one stays; undefined until the first has come. */
function useRecord(id: string | null): CuaRunRecord | null | undefined {
  // Three states: undefined while nothing has come, which leaves the column blank; null when
  // nothing is selected or the call failed, which shows the hint; otherwise the record.
  const [record, setRecord] = useState<CuaRunRecord | null>()
  const wanted = useRef(id)
  // Before the page is drawn, or it would say for a moment that nothing is selected.
  useLayoutEffect(() => {
    wanted.current = id
    if (id === null) return setRecord(null)
    // Turns null into undefined, so that the hint to select a task goes away while a record is on
    // its way. An earlier record passes through unchanged.
    setRecord((earlier) => earlier ?? undefined)
    void settle(tarvio.getCuaTrace(id)).then((read) => {
      // Drops an answer that comes too late. If the user picks A and then B, and A answers last,
      // `wanted` already holds B and A's record is ignored.
      if (wanted.current === id) setRecord(read.ok ? read.value : null)
    })
  }, [id])
  return record
}
