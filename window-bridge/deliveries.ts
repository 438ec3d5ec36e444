/** Finished work that agents hand to the user, and the user's answers to it. The inbox shows them as threads. */
export type ReviewState = 'pending' | 'approved' | 'rejected'
export type ReviewerRole = 'manager' | 'chief' | 'executive'

export type DeliveryAttachment = {
  /** Also the name of its file. */
  id: string
  name: string
  mimeType: string
  size: number
  storagePath: string
  thumbnailPath?: string
  kind: 'image' | 'archive' | 'document' | 'other'
  createdAt: number
}

export type ReviewChainEntry = {
  reviewerAgentId: string
  role: ReviewerRole
  decision: 'approve' | 'reject' | 'pass_through'
  feedback?: string
  ts: number
}

export type DeliveryRecord = {
  id: string
  /** Who wrote it, or to whom the user's message goes. */
  agentId: string
  agentName: string
  color: string
  title: string
  body: string
  content: string
  timestamp: number
  archived: boolean
  starred: boolean
  read: boolean
  agentRead: boolean
  userDismissed: boolean
  activityIcons?: { key: string; label: string; kind: string; connectorId?: string }[]
  threadId: string
  parentDeliveryId?: string
  sender: 'agent' | 'user'
  orgId?: string
  /** Absent for what never had to be reviewed. */
  reviewState?: ReviewState
  reviewChain?: ReviewChainEntry[]
  currentReviewerAgentId?: string
  /** The seat that the current reviewer was asked from; null at the end of the chain. */
  nextRoleInChain?: ReviewerRole | null
  direct?: boolean
  /** The app itself tells of work that stands in another delivery. */
  isNotice?: true
  archivedAt?: number
  readAt?: number
  agentReadAt?: number
  userDismissedAt?: number
  attachments?: DeliveryAttachment[]
  attachmentsTotalBytes?: number
}
