/** Teaches agents procedures. They are the same files that the agent's own tools and the pages write. */
import { withoutLineBreaks } from '../../../../window-bridge/one-line.ts'
import type { AgentSkillStore } from '../../../agents/runtime/skills/agent-skill-store.ts'
import { cutText } from '../../../cut-text.ts'
import { nameOf, textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'

/**
 * Counted in characters of the skill's content, so that a list of long procedures stays short.
 */
const MAX_PREVIEW_LENGTH = 200
const NOT_FOUND = 'Agent not found.'

/**
 * A missing agent is thrown by requireAgent, and kit.tool turns that into an `error` for the
 * model. The other refusals are returned as they are.
 */
export function createAgentSkillTools(kit: AgentToolKit, agentSkillStore: AgentSkillStore) {
  const { agentManager } = kit.services
  return {
    list_agent_skills: kit.tool((args) => {
      const stored = agentSkillStore.listAgentSkills(kit.requireAgent(args, NOT_FOUND).id)
      const skills = stored.map(({ name, size, content }) => ({
        name,
        size,
        preview: cutText(content, MAX_PREVIEW_LENGTH),
      }))
      return { success: true, count: skills.length, skills }
    }),

    add_agent_skill: kit.tool((args) => {
      // Worked out before the lookup, since it is needed for the refusal: the words that the model
      // used, the name before the id.
      const wanted = nameOf(args['agent_name']) || nameOf(args['agent_id']) || '(none)'
      const names = agentManager.listAgentsLite().map(({ name }) => name)
      // This comes before anything is written. The names in the message let the model ask the user
      // which agent was meant.
      const { id, name: installedOn } = kit.requireAgent(
        args,
        `No agent named "${wanted}" exists. Do NOT silently install this skill on a different agent. Tell the user the agent doesn't exist and ask which one they meant. Available agents: ${names.join(', ') || '(none)'}.`,
      )
      // The name and the description each fill one line of the header. A line break inside them
      // would start another line there, so "For\nreports" has to become "For reports".
      const skillName = withoutLineBreaks(nameOf(args['skill_name']).trim())
      const description = withoutLineBreaks(textOf(args['description']).trim())
      const instructions = textOf(args['instructions']).trim()
      if (!skillName) return { error: 'skill_name is required.' }
      if (!description) {
        return { error: 'description is required (the agent uses this to decide when to load the skill).' }
      }
      if (!instructions) return { error: 'instructions is required (the actual procedure body).' }

      // The header stands between two lines of dashes, then come an empty line and the
      // instructions, which may have many lines.
      const header = ['---', `name: ${skillName}`, `description: ${description}`, '---']
      const skill = agentSkillStore.addAgentSkill(id, skillName, [...header, '', instructions, ''].join('\n'))
      // By now the file has been written. Nothing comes back when its header could not be read
      // again, as with a description that contains ": ".
      if (!skill) {
        return {
          error: `Skill "${skillName}" was written, but its header can't be read, so the agent won't see it. Use a name and a description without YAML punctuation, such as ": ".`,
        }
      }
      return {
        success: true,
        message: `Skill "${skill.name}" installed on ${installedOn}. The agent will see it in its manifest and load it on demand.`,
        skill: { name: skill.name, description: skill.description, size: skill.size },
        installedOn,
      }
    }),

    remove_agent_skill: kit.tool((args) => {
      const skill = nameOf(args['skill_name'])
      const { id } = kit.requireAgent(args, NOT_FOUND)
      // A skill without a name is stored under a general one, which may by now be that of another.
      const isRemoved = skill.trim() !== '' && agentSkillStore.removeAgentSkill(id, skill)
      // A blank name ends here as well, without the store being asked.
      return isRemoved
        ? { success: true, message: `Skill "${skill}" removed.` }
        : { error: `Skill "${skill}" not found.` }
    }),
  } satisfies ToolExecutors
}
