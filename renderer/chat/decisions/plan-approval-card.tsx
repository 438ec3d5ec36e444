import type { PlanProposal } from '../../../window-bridge/chat.ts'

type PlanApprovalCardProps = { tabId: string; plan: PlanProposal }

export function PlanApprovalCard({ plan }: PlanApprovalCardProps) {
  return <p>{plan.planMarkdown}</p>
}
