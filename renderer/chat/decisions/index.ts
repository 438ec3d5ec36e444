/** The cards below the messages in which a run asks the user to decide, or tells what it was not allowed to do. */
export { AgentReportCard } from './agent-report-card.tsx'
export { PermissionCard } from './permission-card.tsx'
export { PermissionDeniedCard } from './permission-denied-card.tsx'
export { PlanApprovalCard } from './plan-approval-card.tsx'
