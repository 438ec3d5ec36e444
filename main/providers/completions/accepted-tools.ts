import type { ChatCompletionFunctionTool } from 'openai/resources/chat/completions'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'

const REFUSED_AT_TOP = ['oneOf', 'anyOf', 'allOf', 'not', 'enum']
/** OpenAI's. */
const MAX_DESCRIPTION_LENGTH = 1_024

/**
 * Services refuse the whole request when they don't accept one of its tools, and the servers that users add often have such
 * tools. What is left out here only tells the model more exactly what the tool checks itself.
 */
export function acceptedTool(tool: ChatCompletionFunctionTool, model: string): ChatCompletionFunctionTool {
  const { description, parameters } = tool.function
  const isCut = description && /^(?:.*\/)?(?:gpt-|o\d)/i.test(model)
  return {
    ...tool,
    function: {
      ...tool.function,
      ...(isCut && { description: cutText(description, MAX_DESCRIPTION_LENGTH) }),
      ...(parameters && { parameters: acceptedParameters(parameters, model) }),
    },
  }
}

function acceptedParameters(parameters: Record<string, unknown>, model: string): Record<string, unknown> {
  const top = Object.entries(parameters).filter(([name]) => !REFUSED_AT_TOP.includes(name))
  return JSON.parse(JSON.stringify(Object.fromEntries(top)), (name, part: unknown) => {
    // Google's models know lists of texts alone.
    if (name === 'enum' && Array.isArray(part) && !part.every(isText) && /gemini/i.test(model)) return undefined
    return isRecord(part) && part['type'] === 'array' && !isRecord(part['items']) ? { ...part, items: {} } : part
  })
}
