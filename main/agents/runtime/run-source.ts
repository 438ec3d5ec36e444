/** Who asked for a run. What the user sees of it follows from that. */
export type RunSource =
  | 'direct'
  | 'parallel_dispatch'
  | 'channel_mention'
  | 'channel_deliberation'
  | 'review_request'
  | 'agent_message'
  | 'peer_message'
  | 'task_checkin'
  | 'cron'
  | 'catch_up'
  | 'heartbeat'
  | 'file_watch'
  | 'webhook'
  | 'a2a'
  | 'agent_completion'

export type RunVisibility = 'chat' | 'background_marker' | 'hidden'

export function isUserChatEvent(source: RunSource, requestedBy?: string): boolean {
  return source === 'agent_message' && requestedBy === 'user'
}

/**
 * Only an `agent_message` requested by 'user' counts as chat. Everything that is neither that nor
 * in the list below is hidden, even `direct`, and so is a new source until it is added here.
 */
export function classifyEventVisibility(source: RunSource, requestedBy?: string): RunVisibility {
  if (isUserChatEvent(source, requestedBy)) return 'chat'
  return ['cron', 'catch_up', 'heartbeat'].includes(source) ? 'background_marker' : 'hidden'
}
