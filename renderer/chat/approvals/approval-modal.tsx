/*
 * Shows the first entry of the approvals store's waiting list and sends the user's choice back
 * through respond, which drops that entry so that the next one moves up. Until useReadingTime
 * reports true for the current approvalId, the buttons are busy and the backdrop has no handler.
 * The countdown here only displays the time: the store's own timer removes an expired request.
 */
import { useEffect, useState } from 'react'
import {
  Badge,
  Button,
  DecisionButtons,
  icons,
  Modal,
  OneLine,
  Progress,
  ScrollArea,
  StatusDot,
  useReadingTime,
} from '../../kit/index.ts'
import { useApprovals } from '../../stores.ts'
import { withMarksShown } from '../asked-text.ts'
import { countDown, describeParameters, type WaitingApproval } from './approvals.ts'
import './approval-modal.css'

const TICK_MS = 1_000

/** Asks whether an agent may use a tool. It comes by itself, and a click beside it denies. */
export function ApprovalModal() {
  const { waiting, respond } = useApprovals()
  const [current, ...others] = waiting
  // Hooks have to run on each render, so this stands above the early return and copes with an
  // empty list, where current is undefined.
  const isReadable = useReadingTime(current?.approvalId)
  if (!current) return null
  const { approvalId, agentName, agentColor } = current
  return (
    <Modal
      level="toolApproval"
      tone="permission"
      takesFocus={false}
      width={400}
      onBackdropClick={isReadable ? () => respond(approvalId, false) : undefined}
      icon={<icons.permission size={18} />}
      title={
        <span className="approval-agent">
          {agentColor ? <i style={{ background: agentColor }} /> : <StatusDot state="idle" size={8} />}
          <OneLine>{agentName}</OneLine>
          {others.length > 0 && <Badge>+{others.length} more</Badge>}
        </span>
      }
      subtitle="Approval Required"
      footer={
        <DecisionButtons
          choices={[
            { id: 'deny', label: 'Deny', tone: 'deny', icon: icons.close },
            { id: 'approve', label: 'Approve', tone: 'allow', icon: icons.check },
          ]}
          state={isReadable ? 'open' : 'busy'}
          onChoose={(choice) => respond(approvalId, choice === 'approve')}
        />
      }
    >
      <ApprovalDetails key={approvalId} approval={current} />
    </Modal>
  )
}

/**
 * The caller keys this by approvalId, so the next request mounts it anew. Otherwise a parameter of
 * the same name, such as "command", would stay expanded from the request before.
 */
function ApprovalDetails({ approval }: { approval: WaitingApproval }) {
  const { toolName, toolDescription, parameters } = approval
  const given = describeParameters(parameters)
  return (
    <div className="approval">
      <code>{toolName}</code>
      <p dir="auto">{withMarksShown(toolDescription)}</p>
      {given.length > 0 && (
        <ScrollArea className="approval-parameters">
          {given.map((parameter) => (
            <Parameter key={parameter.name} {...parameter} />
          ))}
        </ScrollArea>
      )}
      <TimeLeft approval={approval} />
    </div>
  )
}

function Parameter({ name, short, whole }: ReturnType<typeof describeParameters>[number]) {
  const [isWhole, setWhole] = useState(false)
  // Collapsed gaps count as a cut too: "a\n\nb" has the short form "a\nb", so the button appears
  // although nothing ends in "...".
  const isCut = short !== whole && !isWhole
  return (
    <div data-whole={isWhole}>
      {isCut && (
        <Button kind="text" size="small" onClick={() => setWhole(true)}>
          Show all
        </Button>
      )}
      <span>{name}: </span>
      {isCut ? short : whole}
    </div>
  )
}

function TimeLeft({ approval }: { approval: WaitingApproval }) {
  // countDown subtracts this from expiresAt, so both must be readings of the same clock.
  const [now, setNow] = useState(() => performance.now())
  useEffect(() => {
    const timer = setInterval(() => setNow(performance.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [])
  // Seconds are rounded up: with 60,500 ms left the text is "1:01" and the share 61/300.
  const { text, share } = countDown(approval, now)
  return (
    <div className="approval-time">
      <Progress label="Time to answer" waiting height={2} value={share} />
      Auto-denying in {text}
    </div>
  )
}
