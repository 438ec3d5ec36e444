type AgentReportCardProps = {
  agentName: string
  timestamp: string | number | Date
  content: string
  onViewLog?: () => void
}

export function AgentReportCard({ agentName, content }: AgentReportCardProps) {
  return (
    <p>
      {agentName} {content}
    </p>
  )
}
