/** Agents that decide something together say where they stand, and one of them writes what they have come to. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { oneOf } from '../../../../window-bridge/shapes.ts'
import type { AgentChannelPosting, ChannelDeliberationEngine } from '../../../channels/index.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

const NO_SESSION = 'No active deliberation session id is available.'
const isPosition = oneOf('support', 'block', 'stand_aside', 'open')

export type DeliberationToolDependencies = {
  agentChannelPosting: Pick<AgentChannelPosting, 'postFromAgent'>
  channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'recordPositionFromAgent' | 'markConclusionPosted'>
}

export function createDeliberationTools(dependencies: DeliberationToolDependencies) {
  const { agentChannelPosting, channelDeliberationEngine } = dependencies
  return {
    record_deliberation_position(params, setting) {
      const sessionId = findSessionId(params, setting)
      const { position } = params
      const blockingIssue = textOf(params['blockingIssue']).trim() || null
      if (!sessionId) return toolRefusal(NO_SESSION)
      if (!isPosition(position)) return toolRefusal('Invalid position. Use support, block, stand_aside, or open.')
      if (position === 'block' && !blockingIssue) return toolRefusal('A block requires a concise blockingIssue.')
      const stance = { agentId: setting.parts.agent.config.id, position, blockingIssue }
      try {
        const { id } = channelDeliberationEngine.recordPositionFromAgent({ sessionId, ...stance })
        setting.run.contributions.add('position')
        return `Recorded ${position} for deliberation ${id}.`
      } catch (error) {
        return toolRefusal(`Failed to record deliberation position: ${errorMessage(error)}`)
      }
    },

    propose_deliberation_conclusion(params, setting) {
      const { id: agentId } = setting.parts.agent.config
      const { channelContext } = setting.run
      const sessionId = findSessionId(params, setting)
      const body = textOf(params['body']).trim()
      if (!sessionId) return toolRefusal(NO_SESSION)
      if (!channelContext) return toolRefusal('No current channel context is available.')
      if (!body) return toolRefusal('Conclusion body is required.')
      const posted = agentChannelPosting.postFromAgent(agentId, channelContext.channelId, body)
      if (!posted.ok) {
        return toolRefusal(
          posted.reason === 'talk_ended' ? posted.detail! : `Conclusion was not posted: ${posted.reason}.`,
        )
      }
      const { id: messageId } = posted.message
      try {
        channelDeliberationEngine.markConclusionPosted(sessionId, agentId, messageId)
      } catch (error) {
        return toolRefusal(
          `Conclusion posted (messageId: ${messageId}) but session update failed: ${errorMessage(error)}`,
        )
      }
      return `Conclusion posted and deliberation ${sessionId} marked concluded. End your turn.`
    },
  } satisfies AgentToolExecutors
}

/** Some models send an empty text for what they leave out. */
function findSessionId(params: Record<string, unknown>, { run }: ToolSetting): string {
  return textOf(params['sessionId']).trim() || (run.channelContext?.deliberationSessionId ?? '')
}
