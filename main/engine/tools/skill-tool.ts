/*
 * Looks up a skill by name and answers its instructions for the model to follow. A missing or
 * unknown name gives an error object, and a text too long for one answer also gets a note on where
 * to read the rest.
 */
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'
import { fitsAnswer } from './fits-answer.ts'

type Dependencies = {
  /** Answers the text of the skill with its arguments; null when no skill has that name. */
  invokeSkill: (name: string, args?: string) => string | null
  /** Its file. */
  locateSkill: (name: string) => string | undefined
  log: (message: string) => void
}

export function createSkillTool({ invokeSkill, locateSkill, log }: Dependencies) {
  return {
    async invoke_skill({ name, args }) {
      const skill = textOf(name).trim()
      if (!skill) return { error: 'Missing skill name.' }
      const instructions = invokeSkill(skill, args ? textOf(args) : undefined)
      // Only null means that there is no such skill; an empty text would still count as found.
      if (instructions === null) {
        return { error: `Skill "${skill}" not found. Use invoke_skill with one of the available skill names.` }
      }
      log(`invoke_skill: invoked "${skill}"`)
      if (fitsAnswer(instructions)) return { skill, instructions }
      const note = `Only the beginning is shown. Before you start, read the rest in ${locateSkill(skill)} with execute_command, which shows 5000 characters at a time.`
      // The text is handed on uncut. The note stands before it, so shortening the answer from its
      // end would leave the note readable.
      return { skill, note, instructions }
    },
  } satisfies ToolExecutors
}
