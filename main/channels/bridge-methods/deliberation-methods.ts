/*
 * Records where an agent stands in a deliberation. The caller names only the session; the channel
 * is taken from it, and membership is checked there. The position and its blocking issue are then
 * brought into shape and checked, and only a valid pair reaches the engine.
 */
import { oneOf } from '../../../window-bridge/shapes.ts'
import { bridgeMethod, refuse } from '../../local-bridge/bridge-method.ts'
import { isAgentInChannel } from '../agent-membership.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { ChannelDeliberationEngine } from '../deliberation/channel-deliberation-engine.ts'
import type { DeliberationStore } from '../deliberation-store.ts'
import { NOT_A_MEMBER } from './channel-methods.ts'

/**
 * Also narrows the text to the four positions, so the check has to stand before the call of the
 * engine.
 */
const isPosition = oneOf('support', 'block', 'stand_aside', 'open')

export type DeliberationMethodDependencies = {
  channelStore: ChannelStore
  deliberationStore: Pick<DeliberationStore, 'getDeliberationSession'>
  channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'recordPositionFromAgent'>
}

export function createDeliberationMethods(dependencies: DeliberationMethodDependencies) {
  const { channelStore, deliberationStore, channelDeliberationEngine } = dependencies
  return {
    agent_record_deliberation_position: bridgeMethod((params) => {
      const [agentId, sessionId] = [params.text('agent_id'), params.text('deliberation_session_id')]
      if (!agentId || !sessionId) return refuse('agent_id and deliberation_session_id are required.')
      const session = deliberationStore.getDeliberationSession(sessionId)
      if (!session) return refuse(`Deliberation "${sessionId}" not found.`)
      // Needs the session first, because that is where the channel id comes from.
      if (!isAgentInChannel(channelStore, session.channelId, agentId)) return refuse(NOT_A_MEMBER)
      const position = params.text('position').toLowerCase() // their task names them in capitals
      // Spaces alone count as no issue: they become null, and a block that comes with them is
      // refused below.
      const blockingIssue = params.text('blocking_issue').trim() || null
      if (!isPosition(position)) return refuse('Invalid position. Use support, block, stand_aside, or open.')
      if (position === 'block' && !blockingIssue) return refuse('A block requires a concise blocking_issue.')
      channelDeliberationEngine.recordPositionFromAgent({ sessionId, agentId, position, blockingIssue })
      // Answers with the position in small letters, as it was recorded: BLOCK comes back as block.
      return { ok: true, position }
    }),
  }
}
