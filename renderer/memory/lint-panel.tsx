/*
 * Draws the findings of a memory scan in a side panel, as foldable sections that follow one list
 * of kinds. The panel reads the report, the loading flag and the error from the page store and
 * hands the report to each section, together with a function that turns keys into titles. A
 * section makes uniform rows of its part of the report, and opening a row asks the store to select
 * a node and bring it to the middle of the map. The report itself stays in the store; only the
 * folding and the number of rows drawn are state of the sections.
 */
import { useMemo, useState } from 'react'
import type { MemoryLintReport } from '../../window-bridge/memory.ts'
import { Button, Fold, icons, ListRow, Note, SidePanel } from '../kit/index.ts'
import { formatAge } from './ages.ts'
import { nodeId } from './graph/force-graph.ts'
import { useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import './lint-panel.css'

/**
 * The order here is the order of the sections. Each name must also be a field of the report that
 * holds a list, since `countFindings` reads `report[kind].length`.
 */
const KINDS = ['orphans', 'unresolved', 'stale', 'duplicates'] as const
type Kind = (typeof KINDS)[number]

const SECTION_TITLES: Record<Kind, string> = {
  orphans: 'Orphans',
  unresolved: 'Unresolved wikilinks',
  stale: 'Stale',
  duplicates: 'Duplicates',
}
const SECTION_HELP: Record<Kind, string> = {
  orphans: 'Pages with no inbound or outbound links.',
  unresolved: 'Wikilinks whose target page does not exist yet.',
  stale: 'Pages not updated in a while.',
  duplicates: 'Pairs of pages with high embedding similarity.',
}
const SECTION_ICONS = {
  orphans: icons.failed,
  unresolved: icons.brokenLink,
  stale: icons.time,
  duplicates: icons.copy,
}
/** A list of many thousand findings is drawn as far as the user wants to read it. */
const ROWS_AT_ONCE = 200

/**
 * No report counts as 0, which also leaves out the panel's detail line. With 2 orphans, 1
 * unresolved link, nothing stale and 3 pairs of duplicates the sum is 6; a page that is both
 * orphaned and stale counts twice.
 */
export function countFindings(report: MemoryLintReport | null): number {
  return report ? KINDS.reduce((sum, kind) => sum + report[kind].length, 0) : 0
}

type Focus = { focusKey: (key: string) => void; focusGhost: (title: string) => void }
type Finding = { key: string; primary: string; secondary: string; open: () => void }

/** What deserves a look in the user's own memories. */
export function LintPanel() {
  const data = useMemoryPage((state) => state.lintData)
  const isLoading = useMemoryPage((state) => state.lintLoading)
  const error = useMemoryPage((state) => state.lintError)
  const { toggleLintPanel, runLintFetch } = useMemoryStore().getState()
  const titleOf = useTitles()
  const total = countFindings(data)
  return (
    <SidePanel
      title="Lint"
      detail={total > 0 && `${total} finding${total === 1 ? '' : 's'}`}
      actions={
        <Button size="small" busy={isLoading && 'Scanning…'} onClick={() => void runLintFetch()}>
          Refresh
        </Button>
      }
      onClose={toggleLintPanel}
      closeLabel="Close lint panel"
      heading={
        <>
          {error !== null && (
            <div className="memory-lint-message">
              <Note tone="warn">Lint failed: {error}</Note>
            </div>
          )}
          {isLoading && !data && (
            <p className="memory-lint-message" role="status">
              Scanning vault…
            </p>
          )}
        </>
      }
      footer={data?.note}
    >
      {KINDS.map((kind) => (
        <Section key={kind} kind={kind} report={data} titleOf={titleOf} />
      ))}
    </SidePanel>
  )
}

/** What the map calls the user's memories. Most of them are notes of conversations, whose keys say nothing to people. */
function useTitles(): TitleOf {
  const nodes = useMemoryPage((state) => state.graph?.nodes)
  return useMemo(() => {
    const places = new Map(nodes?.id.map((id, node) => [id, node]))
    // Place 0 is a valid node, so the place falls back with `??`, not `||`. An unknown key gets
    // -1, where the list has no title, and the key itself is shown; the same happens to an empty
    // title and before a graph is there.
    return (key) => nodes?.title[places.get(nodeId({ scope: 'user', scopeId: 'user' }, key)) ?? -1] || key
  }, [nodes])
}
type TitleOf = (key: string) => string

type SectionProps = { kind: Kind; report: MemoryLintReport | null; titleOf: TitleOf }

function Section({ kind, report, titleOf }: SectionProps) {
  const [open, setOpen] = useState(true)
  // Counts up by `ROWS_AT_ONCE`: of 450 findings 200 are drawn, then 400, then all, and the button
  // goes. A new report does not set it back, because the section stays mounted.
  const [shown, setShown] = useState(ROWS_AT_ONCE)
  const { getState } = useMemoryStore()
  // The state is read once per list, only for its two focus actions. That is enough, as those read
  // the present state themselves when a row is opened.
  const findings = useMemo(
    () => (report ? listFindings(kind, report, titleOf, getState()) : []),
    [kind, report, titleOf, getState],
  )
  return (
    <Fold
      look="section"
      icon={SECTION_ICONS[kind]}
      title={SECTION_TITLES[kind]}
      trailing={findings.length}
      open={open}
      onToggle={setOpen}
    >
      <p className="memory-lint-help">{SECTION_HELP[kind]}</p>
      {findings.length === 0 && (
        <p className="memory-lint-help">
          <em>None found.</em>
        </p>
      )}
      {findings.slice(0, shown).map(({ key, primary, secondary, open }) => (
        <ListRow key={key} title={primary} detail={secondary} onOpen={open} />
      ))}
      {findings.length > shown && (
        <Button kind="text" onClick={() => setShown(shown + ROWS_AT_ONCE)}>
          Show more
        </Button>
      )}
    </Fold>
  )
}

function listFindings(
  kind: Kind,
  report: MemoryLintReport,
  titleOf: TitleOf,
  { focusKey, focusGhost }: Focus,
): Finding[] {
  switch (kind) {
    case 'orphans':
      return report.orphans.map(({ key, updatedAt }) => ({
        key,
        primary: titleOf(key),
        secondary: `updated ${formatAge(updatedAt)}`,
        open: () => focusKey(key),
      }))
    case 'unresolved':
      return report.unresolved.map(({ source, targetTitle, sourceCount }) => ({
        key: `${source} ${targetTitle}`,
        primary: targetTitle,
        secondary: `from ${titleOf(source)}${sourceCount > 1 ? ` · ${sourceCount} sources` : ''}`,
        // A missing page has no key of its own. In the graph its title is its id, so the title is
        // what gets selected.
        open: () => focusGhost(targetTitle),
      }))
    case 'stale':
      return report.stale.map(({ key, daysOld }) => ({
        key,
        primary: titleOf(key),
        secondary: `${daysOld} ${daysOld === 1 ? 'day' : 'days'} old`,
        open: () => focusKey(key),
      }))
    case 'duplicates':
      // A pair is one row, keyed by both pages since one page can be in several pairs. It opens
      // the first page of the pair. A similarity of 0.9234 reads "92.3%".
      return report.duplicates.map(({ a, b, similarity }) => ({
        key: `${a.key} ${b.key}`,
        primary: `${titleOf(a.key)} ↔ ${titleOf(b.key)}`,
        secondary: `similarity ${(similarity * 100).toFixed(1)}%`,
        open: () => focusKey(a.key),
      }))
  }
}
