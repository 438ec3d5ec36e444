/** Worked examples for models that drive the browser inside the app. */
import { isClaudeModel, isGeminiModel, isOpenAiModel } from '../../../window-bridge/models/model-ids.ts'
import { EXAMPLES_FOR_CLAUDE } from './examples-for-claude.ts'
import { EXAMPLES_FOR_GEMINI_AND_GPT } from './examples-for-gemini-and-gpt.ts'
import { EXAMPLES_FOR_OTHERS } from './examples-for-others.ts'

export type FewShotFamily = 'claude' | 'gemini-gpt' | 'other'

/**
 * A missing or empty name counts as 'other', as does a name that none of the three checks knows.
 */
export function fewShotModelFamily(model: string | undefined): FewShotFamily {
  if (!model) return 'other'
  if (isClaudeModel(model)) return 'claude'
  return isGeminiModel(model) || isOpenAiModel(model) ? 'gemini-gpt' : 'other'
}

/** Begins with a line break, so that it can follow the last sentence of a prompt. */
export function buildBrowserFewShotBlock(family: FewShotFamily, environment = process.env): string {
  // Exactly '1' switches the examples off; 'true' or '0' does not. The empty result also lacks the
  // leading line break, so a prompt stays as it was.
  if (environment.TARVIO_DISABLE_FEWSHOT === '1') return ''
  return `\n${['Example trajectories — follow these patterns.', ...examplesFor(family)].join('\n\n')}`
}

/**
 * Each family has its own list and its own frame around an example: tags that carry the id, a
 * numbered heading, or one running paragraph.
 */
function examplesFor(family: FewShotFamily): string[] {
  switch (family) {
    case 'claude':
      return EXAMPLES_FOR_CLAUDE.map(
        ({ id, lines }) => `<example_trajectory name="${id}">\n${lines}\n</example_trajectory>`,
      )
    case 'gemini-gpt':
      // Positions count from 0, so the first example is headed "Example 1".
      return EXAMPLES_FOR_GEMINI_AND_GPT.map(({ id, lines }, at) => `Example ${at + 1}: ${id}\n${lines}`)
    // Takes 'other', and gives the function a result on every path.
    default:
      return EXAMPLES_FOR_OTHERS.map(({ id, lines }, at) => `Example ${at + 1} (${id}): ${lines}`)
  }
}
