/*
 * Shows the quoted message above a reply as one line, with its sender's name.
 */
import { icons, OneLine } from '../../kit/index.ts'
import { AgentAvatar } from '../../org/index.ts'
import type { Quote } from '../transcript-messages.ts'

type ReplyPreviewProps = { replyTo: Quote /** Who said it, if an agent did. */; agentId: string | undefined }

/**
 * Without an agentId there is no avatar, as when the user is quoted; the name stands there either
 * way.
 */
export function ReplyPreview({ replyTo: { senderName, preview }, agentId }: ReplyPreviewProps) {
  return (
    <div className="reply-preview">
      <icons.followUp size={12} />
      {agentId && <AgentAvatar agentId={agentId} agentName={senderName} size={12} />}
      <b>{senderName}</b>
      <OneLine>{preview}</OneLine>
    </div>
  )
}
