/*
 * Shows an agent's name, the time of its report and its text, with a log button where the caller
 * gives a handler for it. The time is turned into text here, in the user's locale.
 */
import './agent-report-card.css'

type AgentReportCardProps = {
  agentName: string
  timestamp: string | number | Date
  /** Plain text. */
  content: string
  onViewLog?: () => void
}

/** What an agent reported, told quietly among other content. */
export function AgentReportCard({ agentName, timestamp, content, onViewLog }: AgentReportCardProps) {
  return (
    <div className="agent-report">
      <div>
        {agentName}
        <span>{timeOfDay(new Date(timestamp))}</span>
      </div>
      <p dir="auto">{content}</p>
      {onViewLog && (
        <button type="button" onClick={onViewLog}>
          View log →
        </button>
      )}
    </div>
  )
}

/**
 * A timestamp that cannot be read gives an empty text, where formatting it would show "Invalid
 * Date".
 */
function timeOfDay(time: Date): string {
  return Number.isNaN(time.getTime()) ? '' : time.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
}
