/*
 * Builds the object through which pages deal with agents, from three functions that the transport
 * supplies. Members made by `request` ask for something or change it, while the `on…` members are
 * bound to pushed channels. The two directions meet in approvals: a request arrives through
 * `onApprovalRequest`, and the answer goes back through `respondToApproval` with the ids, names
 * and timestamp of that request.
 */
import type { BridgeTransport } from './bridge-transport.ts'

/**
 * Derived from the returned object, so a member added or renamed below changes this type without a
 * second declaration to keep in step.
 */
export type AgentsBridge = ReturnType<typeof createAgentsBridge>

/**
 * The three functions are taken out of the transport and called without it as `this`, so they must
 * not depend on it. They run once per member when the bridge is created.
 */
export function createAgentsBridge({ request, subscription, guardedSubscription }: BridgeTransport) {
  return {
    spawnAgent: request('dori:spawn-agent', 1),
    executeAgent: request('dori:execute-agent', 2),
    listAgents: request('dori:list-agents', 0),
    listUnreadableAgents: request('tarvio:list-unreadable-agents', 0),
    stopAgent: request('dori:stop-agent', 1),
    deleteAgent: request('dori:delete-agent', 1),
    messageAgent: request('dori:message-agent', 2),
    getAgentTranscript: request('dori:get-agent-transcript', 2),
    getAgentRunLedger: request('dori:get-agent-run-ledger', 2),
    getAgentTaskLedger: request('dori:get-agent-task-ledger', 2),
    reviewAgentTask: request('dori:review-agent-task', 4),
    getAgentMemoryTopics: request('dori:get-agent-memory-topics', 1),
    getAgentMemoryFile: request('dori:get-agent-memory-file', 2),
    getAgentPlans: request('dori:get-agent-plans', 2),
    setAgentGoal: request('tarvio:set-agent-goal', 2),
    setAgentManager: request('tarvio:set-agent-manager', 2),
    updateAgent: request('tarvio:update-agent', 2),
    updateAgentConfig: request('dori:update-agent-config', 2),
    renameAgent: request('dori:rename-agent', 2),
    respondToApproval: request('dori:respond-approval', 1),
    getWebhookUrl: request('dori:get-webhook-url', 1),
    addAgentTrigger: request('dori:add-agent-trigger', 2),
    removeAgentTrigger: request('dori:remove-agent-trigger', 2),
    getAgentPlaybook: request('dori:get-agent-playbook', 1),
    getAgentLearning: request('dori:get-agent-learning', 1),
    clearAgentLearning: request('dori:clear-agent-learning', 1),
    setAgentSprite: request('dori:set-agent-sprite', 2),
    getAgentSprite: request('dori:get-agent-sprite', 1),
    getSpriteMap: request('dori:get-sprite-map', 0),
    isOfficeForeign: request('office:is-foreign', 0),
    getSpriteProfile: request('dori:get-sprite-profile', 1),
    listAgentEvents: request('dori:agent-events-list', 1),
    getAgentEventHistory: request('dori:agent-events-history', 2),

    onAgentStatusUpdate: subscription('tarvio:agent-status-update'),
    onAgentActivity: subscription('tarvio:agent-activity'),
    onAgentMessage: subscription('tarvio:agent-message'),
    onAgentReaction: subscription('tarvio:agent-reaction'),
    onAgentLearningUpdate: subscription('tarvio:agent-learning-update'),
    onApprovalRequest: subscription('tarvio:agent-approval-request'),
    onMainChatSystemMessage: guardedSubscription('tarvio:main-chat-system-message'),
  }
}
