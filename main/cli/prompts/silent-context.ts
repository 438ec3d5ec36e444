/** What goes with each message to Codex and Gemini. They take no instructions of ours beside it, and must not answer them. */
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import type { SentPrompt } from './sent-prompt.ts'

const BACKGROUND = 'note="silent background only — do not acknowledge"'
const RESPOND_ONLY_TO_USER =
  'The above is silent context. Do NOT acknowledge it, summarize it, or say things like "Got it" or "Ready for your command." Respond ONLY to the user_message below.'

export type SilentContext = SentPrompt & {
  systemInstructions: string
  /** What was said in the tab with another model. */
  conversation?: string
  connectedServices?: string
  recalledMemories?: string
}

export function withSilentContext(context: SilentContext): string {
  const { systemInstructions, modeInstructions, conversation, userFacts, connectedServices, recalledMemories } = context
  const sections = [
    block('system_instructions', systemInstructions),
    block('assistant_mode', modeInstructions),
    priorConversation(conversation),
    block('user_facts', userFacts, BACKGROUND),
    block('connected_services', connectedServices),
    block('recalled_memory', recalledMemories),
  ]
  return `<tarvio_context>
${sections.filter(Boolean).join('\n\n')}

${RESPOND_ONLY_TO_USER}
</tarvio_context>

<user_message>
${withoutClosingTag('user_message', context.text)}
</user_message>`
}

export function priorConversation(conversation: string | undefined): string {
  return block('prior_conversation', conversation, BACKGROUND)
}

function block(tag: string, text: string | undefined, attributes?: string): string {
  const opening = attributes ? `<${tag} ${attributes}>` : `<${tag}>`
  // Nor may it end the whole context, behind which the user speaks.
  return text ? `${opening}\n${withoutClosingTag('tarvio_context', withoutClosingTag(tag, text))}\n</${tag}>` : ''
}
