/*
 * Gives the pages one object for an agent's skills, their evolution and its SOPs, each member made
 * by `request` from a channel name and an argument count.
 */
import type { BridgeTransport } from './bridge-transport.ts'

export type AgentSkillsBridge = ReturnType<typeof createAgentSkillsBridge>

export function createAgentSkillsBridge({ request }: BridgeTransport) {
  // `guardedSkillWrite` may answer with a `confirmationToken` instead of saving; the same save is
  // then repeated with that token as the fifth argument.
  return {
    listAgentSkills: request('tarvio:list-agent-skills', 1),
    addAgentSkill: request('tarvio:add-agent-skill', 3),
    updateAgentSkill: request('tarvio:update-agent-skill', 3),
    removeAgentSkill: request('tarvio:remove-agent-skill', 2),
    listSkillEvolutionChanges: request('skill-evolution:list-recent-changes', 2),
    getSkillHistory: request('skill-evolution:get-skill-history', 2),
    rollbackEvolvedSkill: request('skill-evolution:rollback', 3),
    guardedSkillWrite: request('skill-evolution:guarded-write', 5),
    sopList: request('dori:sop-list', 1),
    sopGet: request('dori:sop-get', 2),
    sopCreate: request('dori:sop-create', 3),
    sopUpdate: request('dori:sop-update', 3),
    sopDelete: request('dori:sop-delete', 2),
  }
}
