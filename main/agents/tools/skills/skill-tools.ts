/** An agent's prompt only names its skills and procedures. Here it reads them, and corrects its own skills. */
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { SkillManager } from '../../../extensions/skills/skill-manager.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentSkillStore } from '../../runtime/skills/agent-skill-store.ts'
import type { SkillManageRequest, SkillSelfMaintenance } from '../../runtime/skills/skill-self-maintenance.ts'
import type { AgentSopStore } from '../../runtime/sops/agent-sop-store.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'

/**
 * Bounds the error for an unknown skill, however many are installed.
 */
const LISTED_SKILLS = 40
/**
 * The description of skill_manage tells the model the same number.
 */
const MAX_CHANGES_PER_RUN = 2

type Dependencies = {
  agentSkillStore: Pick<AgentSkillStore, 'getAgentSkill' | 'listAgentSkills'>
  agentSopStore: Pick<AgentSopStore, 'getAgentSop' | 'listAgentSops'>
  skillSelfMaintenance: Pick<SkillSelfMaintenance, 'runSkillManage'>
  /** The skills that the user has installed. */
  skillManager: Pick<SkillManager, 'invoke' | 'getAll'>
}

export function createSkillTools({ agentSkillStore, agentSopStore, ...dependencies }: Dependencies) {
  const { skillSelfMaintenance, skillManager } = dependencies
  return {
    read_skill: tellingFailures((params, { parts }) => {
      const { id } = parts.agent.config
      const name = textOf(params['name']).trim()
      // Names are trimmed first, so one of blanks only ends here and no store is asked for it.
      if (!name) {
        return toolErrorResult('Provide a skill name from your Primary Skills or Available Skills manifest.')
      }
      // The agent's own skill goes first: an installed one of the same name is reached only when
      // the agent has none.
      const skill = agentSkillStore.getAgentSkill(id, name)
      if (skill) return `# Skill: ${skill.name}\n${skill.description}\n\n${skill.body}`
      const instructions = skillManager.invoke(name)
      // Installed skills come back as they are, without a heading. Null or an empty text counts as
      // not found and leads on to the error.
      if (instructions) return instructions
      const others = [...agentSkillStore.listAgentSkills(id), ...skillManager.getAll()]
      // A Set keeps the order of first appearance, so the agent's own names stay in front. Cutting
      // after the duplicates are gone lets 40 different names through: of 1 own and 52 installed
      // with one in common, 52 remain and 40 are shown.
      const names = [...new Set(others.map((other) => other.name))].slice(0, LISTED_SKILLS)
      return toolErrorResult(`Skill "${name}" not found. Available: ${names.join(', ') || '(none)'}`)
    }),

    read_sop: tellingFailures((params, { parts }) => {
      const { id } = parts.agent.config
      const name = textOf(params['name']).trim()
      if (!name) return toolErrorResult('Provide an SOP name from your Available SOPs manifest.')
      const sop = agentSopStore.getAgentSop(id, name)
      if (sop) return `# SOP: ${sop.name}\n${sop.description}\n\n${sop.body}`
      const names = agentSopStore.listAgentSops(id).map((other) => other.name)
      // Unlike the skills, the procedures are listed without a limit.
      return toolErrorResult(`SOP "${name}" not found. Available: ${names.join(', ') || '(none)'}`)
    }),

    async skill_manage(params, { run, parts }) {
      const context = {
        agentId: parts.agent.config.id,
        getRunId: () => run.id,
        // Increments before it returns, so the first call gets 1 and the third gets 3, over the
        // limit of 2. The count is kept on the run, not here, because these tools outlive a single
        // run.
        incrementAndGetCallCount: () => ++run.skillManageCalls,
        maxCallsPerRun: MAX_CHANGES_PER_RUN,
      }
      const result = await skillSelfMaintenance.runSkillManage(context, params as SkillManageRequest)
      // An empty detail yields an empty string, so the error stands alone without a colon.
      if (!result.ok) return toolErrorResult(`${result.error}${result.detail && `: ${result.detail}`}`)
      // Null means that no earlier version was kept, as when a skill is created. The strict
      // comparison leaves any number, even 0, to be shown as a version.
      const history = result.historyVersion === null ? 'none' : `v${result.historyVersion}`
      return `skill_manage ${result.action} on "${result.skill}" applied (history: ${history}).`
    },

    install_skill({ action, query }, { parts }) {
      // Any action other than search ends in the list below.
      if (action === 'search') {
        return `You cannot install skills yourself. Ask the user to install one for "${textOf(query)}" in Tarvio's marketplace, and then call read_skill.`
      }
      // MCP triggers appear by their id and installed skills by their name, in one list with the
      // triggers first.
      const installed = parts.agent.config.triggers.filter(({ type }) => type === 'mcp').map(({ id }) => id)
      const names = [...installed, ...skillManager.getAll().map(({ name }) => name)]
      return names.join(', ') || 'No skills installed yet.'
    },
  } satisfies AgentToolExecutors
}
