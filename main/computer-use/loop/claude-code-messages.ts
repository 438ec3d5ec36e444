/** A conversation about the desktop in the form in which Claude Code reads it: all of it as words and pictures of the user. */
import { quoted } from '../../model-text/quoted.ts'
import type { CuaMessage, CuaToolDefinition } from './cua-session.ts'

export const MUST_CALL_TOOL =
  'You MUST respond by calling one of the tools above. Use the exact tool name and parameter format shown. Do NOT respond with text — respond ONLY with a tool call.'

type ClaudePart =
  { type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } }

export function buildMessageContent(messages: CuaMessage[], tools: CuaToolDefinition[]): ClaudePart[] {
  const instructions = messages.filter(({ role }) => role === 'system').map(({ content }) => content)
  const texts = [instructions.join('\n\n'), tools.length > 0 ? describeTools(tools) : '']
  return [...texts.filter(Boolean).map(textPart), ...messages.flatMap(partsOf)]
}

function describeTools(tools: CuaToolDefinition[]): string {
  const definitions = tools.map((tool) => JSON.stringify(tool.function, null, 2))
  return ['<available-tools>', ...definitions, '</available-tools>', MUST_CALL_TOOL].join('\n')
}

function partsOf(message: CuaMessage): ClaudePart[] {
  switch (message.role) {
    case 'system':
      return []
    case 'assistant':
      return message.content ? [textPart(`[Previous action: ${message.content}]`)] : []
    case 'tool':
      return [textPart(`[Tool result: ${resultText(message.content)}]`)]
    case 'user':
      if (typeof message.content === 'string') return [textPart(message.content)]
      return message.content.flatMap((part) =>
        part.type === 'text' ? textPart(part.text) : picturePart(part.image_url.url),
      )
  }
}

/** All of it comes as the user's words, and what a page says must not go on behind the bracket. */
function resultText(content: string): string {
  return /[\n\]]/.test(content) ? `\n${quoted('tool-result', content)}\n` : content
}

const textPart = (text: string) => ({ type: 'text' as const, text: text.toWellFormed() })

/** None for a picture that lies on the web. */
function picturePart(url: string): ClaudePart[] {
  const [, type, data] = /^data:(image\/[^;,]+);base64,(.+)$/s.exec(url) ?? []
  return type && data ? [{ type: 'image', source: { type: 'base64', media_type: type, data } }] : []
}
