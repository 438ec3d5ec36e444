/** Takes what agents tell of their work into the chat store, while the conversations are on screen. */
import { useEffect } from 'react'
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { useChatStore } from '../../stores.ts'

/**
 * What onAgentActivity returns is handed to React as the cleanup, which ends the subscription on
 * unmount.
 */
export function useRunEvents() {
  useEffect(() => tarvio.onAgentActivity(addToLiveRun), [])
}

function addToLiveRun(event: AgentActivityEvent) {
  const { liveRun, appendLiveEvent, updateLiveEvent } = useChatStore.getState()
  // Events count only for the agent of the present live run; without a run they are dropped.
  if (!liveRun || event?.agentId !== liveRun.agentId) return
  const { agentId, timestamp = Date.now() } = event
  // For events that bring no id of their own, so that two of the same type stay distinct.
  const id = `${event.type}-${crypto.randomUUID()}`
  switch (event.type) {
    case 'tool_start': {
      const { toolName, toolLabel, toolCallId, params, activityIcons } = event
      if (!isText(toolName) || !toolName) return
      const tool = { toolName, toolLabel, toolCallId, params, activityIcons, status: 'running', timestamp } as const
      // The call's id becomes the event's id, by which tool_end finds it again to set its outcome.
      return appendLiveEvent(agentId, { id: toolCallId || id, kind: 'tool', ...tool })
    }
    case 'tool_end': {
      const { toolCallId, success, durationMs, error } = event
      const status = success ? 'success' : 'failed'
      // The error is left out when empty, so that no such field is added to the event.
      if (toolCallId) updateLiveEvent(agentId, toolCallId, { status, durationMs, ...(error && { error }) })
      return
    }
    case 'thought':
      // Thoughts without fullText and blank ones are passed over.
      if (event.fullText && isText(event.content) && event.content.trim()) {
        appendLiveEvent(agentId, { id, kind: 'thought', content: event.content, timestamp })
      }
      return
    case 'run_done':
      return appendLiveEvent(agentId, { id, kind: 'done', timestamp })
  }
}
