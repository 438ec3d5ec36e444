/*
 * Draws the list of run summaries as cards that can be selected, each with a title, its facts and
 * a foot with window, time and a button for the record's file. The list holds no state: the parent
 * passes the selected id, and clicks go back to it as an id or a path. Optional facts rely on
 * `Fact` drawing nothing for a falsy child, so conditions are written straight into the children.
 */
import type { CuaRunSummary } from '../../window-bridge/automation-traces.ts'
import { stripMd } from '../deliveries/plain-text.ts'
import { Button, Card, icons, OneLine } from '../kit/index.ts'
import { Fact } from './fact.tsx'
import {
  formatTraceRunnerLabel,
  prettyAppFamily,
  prettyOwner,
  prettyRate,
  prettySignal,
  prettyTaskFlow,
  traceTimeAgo,
  windowText,
} from './trace-texts.ts'
import './trace-list.css'

type CuaTraceListProps = {
  traces: CuaRunSummary[]
  selectedId: string | null
  /**
   * Gets the id of the run, while `onOpenFile` gets the path of its file. The list binds both to
   * each trace, so a card calls them without arguments.
   */
  onSelect: (id: string) => void
  onOpenFile: (path: string) => void
}

/** Runs as cards, of which one is chosen. */
export function CuaTraceList({ traces, selectedId, onSelect, onOpenFile }: CuaTraceListProps) {
  return (
    <div className="trace-list">
      {traces.map((trace) => (
        <TraceCard
          key={trace.id}
          trace={trace}
          isSelected={trace.id === selectedId}
          onSelect={() => onSelect(trace.id)}
          onOpenFile={() => onOpenFile(trace.path)}
        />
      ))}
    </div>
  )
}

type TraceCardProps = { trace: CuaRunSummary; isSelected: boolean; onSelect: () => void; onOpenFile: () => void }

function TraceCard({ trace, isSelected, onSelect, onOpenFile }: TraceCardProps) {
  const { success, summary, instructionPreview, workspaceTransitionKind: transition, createdAt } = trace
  // `||` passes over blank texts as well as absent ones: a summary of which nothing is left
  // without its Markdown gives way to the instruction preview, and that to the fixed title.
  const title = stripMd(summary ?? '') || instructionPreview || 'Untitled run'
  // The window's owner goes before the frontmost app. With neither, the foot shows the time in
  // place of the window, in addition to the `time` element.
  const owner = trace.windowOwner ?? trace.frontmostApp
  return (
    <Card onOpen={onSelect} label={title} selected={isSelected}>
      <div className="trace-card">
        <div className="trace-card-title" data-success={success}>
          {success ? <icons.check size={12} weight="bold" /> : <icons.close size={12} weight="bold" />}
          <OneLine>{title}</OneLine>
        </div>
        <p>{instructionPreview}</p>
        <RunFacts trace={trace} />
        <div className="trace-card-foot">
          <OneLine>
            {owner ? windowText({ ownerName: owner, title: trace.windowTitle }) : traceTimeAgo(createdAt)}
          </OneLine>
          {transition && transition !== 'stable' && transition !== 'initial' && <Fact>{prettySignal(transition)}</Fact>}
          <time>{traceTimeAgo(createdAt)}</time>
          <Button kind="text" size="small" onClick={onOpenFile}>
            JSON
          </Button>
        </div>
      </div>
    </Card>
  )
}

/**
 * Each line yields a text or something falsy, and a falsy one leaves no badge. With 2 segments
 * away from the origin and a longest span of 3, the badge reads "Away: 2/3" in the accent tone;
 * with 0 segments the child is false and the badge is gone.
 */
function RunFacts({ trace }: { trace: CuaRunSummary }) {
  // `recoveryEvents` may be absent from a summary and then counts as 0, which hides its badge. The
  // step count is shown even when it is 0, as "0 steps".
  const { stepCount, taskOriginWindow: origin, recoveryEvents = 0 } = trace
  const { offOriginSegmentCount, maxOffOriginSpan, returnLoopCount } = trace
  return (
    <div className="trace-facts">
      <Fact tone="accent">{trace.source === 'control_browser' ? 'Browser' : 'Desktop'}</Fact>
      <Fact tone="accent">{`${stepCount} step${stepCount === 1 ? '' : 's'}`}</Fact>
      <Fact>{formatTraceRunnerLabel(trace.runner)}</Fact>
      <Fact>{prettyAppFamily(trace.appFamily)}</Fact>
      <Fact>{prettyOwner(trace)}</Fact>
      <Fact>{prettyTaskFlow(trace.taskFlowKind)}</Fact>
      <Fact>{`Workflow: ${trace.workflowLabel}`}</Fact>
      <Fact>{origin?.ownerName && `Origin: ${windowText(origin)}`}</Fact>
      <Fact>{trace.workspaceJourneySummary && `Route: ${trace.workspaceJourneySummary}`}</Fact>
      <Fact>{`Graph: ${prettySignal(trace.workspaceGraphKind)}`}</Fact>
      <Fact tone={maxOffOriginSpan > 1 ? 'accent' : 'plain'}>
        {offOriginSegmentCount > 0 && `Away: ${offOriginSegmentCount}/${maxOffOriginSpan}`}
      </Fact>
      <Fact tone="accent">{returnLoopCount > 0 && `Loops: ${returnLoopCount}`}</Fact>
      <Fact tone="caution">{trace.stalledInHandoff && 'Stalled handoff'}</Fact>
      <Fact>{prettyRate(trace.verificationRate)}</Fact>
      <Fact tone="caution">{recoveryEvents > 0 && `${recoveryEvents} recovery`}</Fact>
    </div>
  )
}
