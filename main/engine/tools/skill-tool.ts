import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

type Dependencies = {
  /** Answers the text of the skill with its arguments; null when no skill has that name. */
  invokeSkill: (name: string, args?: string) => string | null
  log: (message: string) => void
}

export function createSkillTool({ invokeSkill, log }: Dependencies) {
  return {
    async invoke_skill({ name, args }) {
      const skill = textOf(name).trim()
      if (!skill) return { error: 'Missing skill name.' }
      const instructions = invokeSkill(skill, args ? textOf(args) : undefined)
      if (instructions === null) {
        return { error: `Skill "${skill}" not found. Use invoke_skill with one of the available skill names.` }
      }
      log(`invoke_skill: invoked "${skill}"`)
      return { skill, instructions }
    },
  } satisfies ToolExecutors
}
