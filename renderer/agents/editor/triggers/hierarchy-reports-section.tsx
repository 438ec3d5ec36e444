/*
 * Lists the agents that wake this one through their place in the organisation, one row each with
 * avatar, name, model and a badge. It is for reading only: there is no callback, and the line
 * below the list says where it can be changed. The `source` picks the wording for the whole list,
 * not for single rows.
 */
import { Badge, FieldGroup, OneLine } from '../../../kit/index.ts'
import { AgentAvatar } from '../../../org/index.ts'
import type { HierarchyReport, HierarchyReportSource } from './hierarchy-reports.ts'

/**
 * `Record` over the source type makes a new source fail to compile until it has its texts here.
 * The caption stands in each row and its tooltip, the helper once below the list.
 */
const TEXTS: Record<HierarchyReportSource, { caption: string; helper: string }> = {
  department: { caption: 'from your dept', helper: 'Move agents on the org board to change this list.' },
  division: { caption: 'from your division', helper: 'Move managers on the org board to change this list.' },
  org: { caption: 'from your org', helper: 'Move chiefs on the org board to change this list.' },
}

type HierarchyReportsSectionProps = { reports: HierarchyReport[]; source: HierarchyReportSource }

/** Who wakes the agent because of where they stand in the organisation. */
export function HierarchyReportsSection({ reports, source }: HierarchyReportsSectionProps) {
  const { caption, helper } = TEXTS[source]
  return (
    <div>
      <FieldGroup label="Auto-triggered by hierarchy">
        <ul className="hierarchy-reports">
          {reports.map(({ agentId, agentName, modelLabel }) => (
            <li key={agentId} title={`${agentName} ${caption}`}>
              <AgentAvatar agentId={agentId} agentName={agentName} size={20} />
              <OneLine>
                {agentName}
                {modelLabel && ` (${modelLabel})`}
              </OneLine>
              <span role="img" aria-label="auto-triggered">
                <Badge>auto</Badge>
              </span>
              <small>{caption}</small>
            </li>
          ))}
        </ul>
      </FieldGroup>
      <p>{helper}</p>
    </div>
  )
}
