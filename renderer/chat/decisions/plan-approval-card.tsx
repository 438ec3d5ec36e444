/*
 * Shows a proposed plan and turns the user's choice into one call of `resolvePendingPlan`.
 * Discussing and approving go straight to `decide`, while approving with another model first opens
 * a menu whose pick goes there too. The buttons are held back until the reading time is over and
 * while a decision is on its way; the two that approve also wait for a busy tab.
 */
import { useState } from 'react'
import type { PlanProposal } from '../../../window-bridge/chat.ts'
import { Button, icons, Markdown, Menu, OneLine, usePopUp, useReadingTime } from '../../kit/index.ts'
import { isActiveTabBusy } from '../../state/session-selectors.ts'
import type { RunActions } from '../../state/session-store-types.ts'
import { useSessionStore } from '../../stores.ts'
import type { ModelPick } from '../models/model-choice.ts'
import { DecisionCard } from './decision-card.tsx'
import { PlanModelPicker } from './plan-model-picker.tsx'
import { ReadingArea } from './reading-area.tsx'
import './plan-approval-card.css'

/**
 * Used twice: as the menu's greatest height and, with 3 more, as the room it asks for above the
 * button.
 */
const PICKER_HEIGHT = 480

type PlanApprovalCardProps = { tabId: string; plan: PlanProposal }
/**
 * Taken from the signature of the store's action, so a decision added or renamed there is checked
 * here by the compiler.
 */
type Decision = Parameters<RunActions['resolvePendingPlan']>[1]

/** Claude Code wrote a plan and waits: the user talks it over, or says who carries it out. */
export function PlanApprovalCard({ tabId, plan }: PlanApprovalCardProps) {
  // `||` and not `??`, so that an empty author name falls back as well.
  const author = plan.authorModel || 'current model'
  const resolvePendingPlan = useSessionStore((state) => state.resolvePendingPlan)
  const [isResolving, setResolving] = useState(false)
  // Bound to the plan's id, so that another plan in the same card is a new thing to read.
  const isReadable = useReadingTime(plan.id)
  const picker = usePopUp()
  const isDisabled = isResolving || !isReadable
  // Claude Code takes no message while it answers another one.
  const isTabBusy = useSessionStore(isActiveTabBusy)

  // `pick` comes with `switched` alone; for the other decisions `target` stays undefined and the
  // store gets no model.
  const decide = async (decision: Decision, pick?: ModelPick) => {
    // The rows of the menu are not disabled by `isDisabled`, so a second decision has to be
    // stopped here too.
    if (isResolving) return
    setResolving(true)
    // Closed before the wait, so the menu does not stay open over a decision that is already being
    // carried out.
    picker.popUp.onClose()
    const target = pick && { targetChatMode: pick.chatMode, targetModel: pick.modelId }
    // `finally` frees the buttons after a failure too, so the user can try again; the error itself
    // still goes on to the caller.
    await resolvePendingPlan(tabId, decision, target).finally(() => setResolving(false))
  }
  return (
    <DecisionCard kind="plan" title="Plan ready for review" aside={author}>
      <ReadingArea look="plan" label={`Plan from ${author}`}>
        {() => <Markdown text={plan.planMarkdown || '(empty plan)'} />}
      </ReadingArea>
      <div className="decision-card-actions">
        <Button disabled={isDisabled} onClick={() => decide('declined')}>
          Discuss
        </Button>
        <Button disabled={isDisabled || isTabBusy} {...picker.trigger}>
          Approve with different model
          <icons.opened size={12} />
        </Button>
        <Button
          kind="primary"
          disabled={isDisabled || isTabBusy}
          title="Send approval to the current brain"
          onClick={() => decide('approved')}
        >
          <OneLine>Approve &amp; continue with {author}</OneLine>
        </Button>
      </div>
      <Menu
        {...picker.popUp}
        label="Approve and execute with"
        heading="Approve and execute with"
        place={{ side: 'above', align: 'start', gap: 6, room: PICKER_HEIGHT + 3 }}
        width={280}
        maxHeight={PICKER_HEIGHT}
      >
        <PlanModelPicker onPick={(pick) => decide('switched', pick)} />
      </Menu>
    </DecisionCard>
  )
}
