/** What the pages ask about the agents' skills. */
import type { AnswerRequest } from '../../../app/page-calls.ts'
import type { AgentSkillStore } from './agent-skill-store.ts'
import type { GuardedSkillWrites } from './guarded-skill-writes.ts'

type Dependencies = { agentSkillStore: AgentSkillStore; guardedSkillWrites: GuardedSkillWrites }

export function answerAgentSkillRequests(
  answer: AnswerRequest,
  { agentSkillStore, guardedSkillWrites }: Dependencies,
): void {
  answer('tarvio:list-agent-skills', (agentId) => agentSkillStore.listAgentSkills(agentId))
  answer('tarvio:add-agent-skill', (agentId, name, content) => agentSkillStore.addAgentSkill(agentId, name, content))
  answer('tarvio:update-agent-skill', (agentId, name, content) =>
    agentSkillStore.updateAgentSkill(agentId, name, content),
  )
  answer('tarvio:remove-agent-skill', (agentId, name) => agentSkillStore.removeAgentSkill(agentId, name))
  answer('skill-evolution:list-recent-changes', (agentId, limit) =>
    agentSkillStore
      .listRecentChanges(agentId, limit ?? undefined)
      .map((change) => ({ ...change, storedName: agentSkillStore.getStoredName(agentId, change.skill) })),
  )
  answer('skill-evolution:get-skill-history', (agentId, skill) => agentSkillStore.listHistoryVersions(agentId, skill))
  answer('skill-evolution:rollback', (agentId, skill, version) =>
    guardedSkillWrites.rollbackSkill(agentId, skill, version),
  )
  answer('skill-evolution:guarded-write', (agentId, name, content, source, confirmationToken) =>
    guardedSkillWrites.guardedWrite({ agentId, name, content, source, confirmationToken }),
  )
}
