/**
 * Models write more than the answer: their reasoning in thinking tags, and follow-up questions in suggestion tags. Tags
 * that code quotes are text like any other.
 */
import { repairBothForms } from '../../kit/markdown/repair-model-text.ts'
import { type CodeMarks, type ShieldedText, shieldCode, unshieldCode } from '../../kit/markdown/shielded-code.ts'
import { extractSuggestionItems, SUGGESTION_END, SUGGESTION_START } from './suggestions.ts'

const CODE_MARKS: CodeMarks = { fence: '\0CODEBLOCK_', inline: '\0INLINECODE_' }

/** The last one may still be open. */
const THINKING_BLOCK = /<think(?:ing)?>([\s\S]*?)(<\/think(?:ing)?>|$)/gi
const STRAY_THINKING_END = /<\/think(?:ing)?>/gi
const SUGGESTION_BLOCK = new RegExp(`${SUGGESTION_START}([\\s\\S]*?)(${SUGGESTION_END}|$)`, 'gi')
const STRAY_SUGGESTION_END = new RegExp(SUGGESTION_END, 'gi')

const MAX_SUGGESTIONS = 3

export type ParsedAnswer = {
  /** The complete thinking blocks, in order. */
  thinking: string[]
  /** Markdown, repaired. */
  visible: string
  /** The same for those who copy or hear it. */
  written: string
  suggestions: string[]
  thinkingInProgress: boolean
  /** What the block in progress says. Its end never comes when the run was stopped. */
  openThought: string
}

export function parseThinking(content: string): ParsedAnswer {
  const parsed = parseTags(shieldCode(content, CODE_MARKS))
  // Reasoning that breaks off in the middle of code would take the whole answer with it.
  const isEndHidden = parsed.thinkingInProgress && /^\s*<think[\s\S]*<\/think/i.test(content)
  return isEndHidden ? parseTags({ text: content, codeBlocks: [], inlineCodes: [] }) : parsed
}

function parseTags(shielded: ShieldedText): ParsedAnswer {
  const withCode = (text: string) => unshieldCode({ ...shielded, text }, CODE_MARKS)
  const thinking: string[] = []
  const suggestions: string[] = []
  let openThought: string | undefined

  const visible = shielded.text
    .replace(THINKING_BLOCK, (_, block: string, end: string) => {
      const thought = withCode(block.trim())
      if (!end) openThought = thought
      else if (thought) thinking.push(thought)
      return ''
    })
    .replace(STRAY_THINKING_END, '')
    .replace(SUGGESTION_BLOCK, (_, block: string, end: string) => {
      if (end) suggestions.push(...extractSuggestionItems(withCode(block.trim())))
      return ''
    })
    .replace(STRAY_SUGGESTION_END, '')

  const { drawn, written } = repairBothForms(withCode(visible))
  return {
    thinking,
    visible: drawn,
    written,
    suggestions: suggestions.slice(0, MAX_SUGGESTIONS),
    thinkingInProgress: openThought !== undefined,
    openThought: openThought ?? '',
  }
}
