import { Badge, Button, ToolCard } from '../../kit/index.ts'
import { openFile } from './open-file.ts'
import { parseAutomationTraceResult } from './tool-results.ts'
import './result-cards.css'

type AutomationTraceCardProps = { content: string; surface: 'control_screen' | 'control_browser' }

/** A run in which the assistant worked with the desktop or a browser. */
export function AutomationTraceCard({ content, surface }: AutomationTraceCardProps) {
  const trace = parseAutomationTraceResult(content)
  if (!trace) return null
  const { tracePath, summary, stepsTaken = 0, verificationRate, recoveryEvents } = trace
  return (
    <ToolCard
      head={
        <>
          <strong>{surface === 'control_browser' ? 'Browser trace' : 'Computer-use trace'}</strong>
          {verificationRate !== null && <Badge>{Math.round(verificationRate * 100)}% verified</Badge>}
          {recoveryEvents > 0 && <Badge tone="caution">{recoveryEvents} recovery</Badge>}
        </>
      }
    >
      <div className="trace">
        <p>{summary ?? 'Saved replayable trace from this desktop-control run.'}</p>
        <span>{stepsTaken} steps</span>
        {tracePath && (
          <Button kind="text" onClick={() => openFile(tracePath)}>
            Open JSON
          </Button>
        )}
      </div>
    </ToolCard>
  )
}
