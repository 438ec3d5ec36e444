/*
 * Shows a toast for each outcome in the agent outcomes store, in the store's order, until it is
 * dismissed by the user or by the store's timer.
 */
import { icons, Toast, Toasts } from '../../kit/index.ts'
import { findFailureReason } from '../../org/overview/texts.ts'
import { useAgentOutcomes } from '../../stores.ts'
import { outcomeLabel, summarize } from './agent-outcome-texts.ts'

const SUMMARY_LENGTH = 150

export function AgentNotifications() {
  const { outcomes, dismiss } = useAgentOutcomes()
  // A failure shows its reason if findFailureReason returns one. Otherwise, as for a success, the
  // output is cut to a summary.
  return (
    <Toasts at="top-right">
      {outcomes.map((outcome) => (
        <Toast
          key={outcome.id}
          icon={
            outcome.hasFailed ? (
              <icons.unsuccessful size={14} weight="fill" color="var(--tarvio-status-error)" />
            ) : (
              <icons.check size={14} weight="bold" color="var(--tarvio-status-complete)" />
            )
          }
          title={outcome.agentName}
          outcome={outcomeLabel(outcome)}
          onClose={() => dismiss(outcome.id)}
        >
          {(outcome.hasFailed && findFailureReason(outcome.output)) || summarize(outcome.output, SUMMARY_LENGTH)}
        </Toast>
      ))}
    </Toasts>
  )
}
