import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import { IS_MAC } from '../../is-mac.ts'
import { Button, Chip, icons, ToolIcon } from '../../kit/index.ts'
import { DecisionCard } from './decision-card.tsx'
import { deniedToolNames } from './denied-tools.ts'
import './permission-denied-card.css'

type PermissionDeniedCardProps = {
  /** As a run reports them: names, or records that hold one. */
  tools: unknown[]
  sessionId: string | null
  projectPath: string
  onDismiss: () => void
}

/** A run of a coding CLI ended without tools that it could not ask for. On a Mac the user can go on in a terminal. */
export function PermissionDeniedCard({ tools, sessionId, projectPath, onDismiss }: PermissionDeniedCardProps) {
  const names = deniedToolNames(tools)
  const goOnInTerminal = (id: string) => {
    withoutWaiting(tarvio.openInTerminal(id, projectPath))
    onDismiss()
  }
  return (
    <DecisionCard kind="denied" title="Tools Denied by Permission Settings">
      <p>
        Interactive approvals are not supported in the current CLI mode.
        {names.length > 0 && (
          <>
            {' Denied: '}
            <strong>{names.join(', ')}</strong>.
          </>
        )}
      </p>
      {names.length > 0 && (
        <div className="denied-tools">
          {names.map((name) => (
            <Chip key={name} name={name} picture={<ToolIcon name={name} />} />
          ))}
        </div>
      )}
      <div className="decision-card-actions">
        {IS_MAC && sessionId && (
          <Button icon={icons.terminal} onClick={() => goOnInTerminal(sessionId)}>
            Open in CLI
          </Button>
        )}
        <Button onClick={onDismiss}>Dismiss</Button>
      </div>
    </DecisionCard>
  )
}
