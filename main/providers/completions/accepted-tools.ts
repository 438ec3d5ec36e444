import type { ChatCompletionFunctionTool } from 'openai/resources/chat/completions'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

const REFUSED_AT_TOP = ['oneOf', 'anyOf', 'allOf', 'not', 'enum']

/**
 * Services refuse the whole request when they don't accept the parameters of one tool, and the servers that users add often
 * have such tools. What is left out here only tells the model more exactly what the tool checks itself.
 */
export function acceptedTool(tool: ChatCompletionFunctionTool, model: string): ChatCompletionFunctionTool {
  const { parameters } = tool.function
  if (!parameters) return tool
  const top = Object.entries(parameters).filter(([name]) => !REFUSED_AT_TOP.includes(name))
  const accepted = JSON.parse(JSON.stringify(Object.fromEntries(top)), (name, part: unknown) => {
    // Google's models know lists of texts alone.
    if (name === 'enum' && Array.isArray(part) && !part.every(isText) && /gemini/i.test(model)) return undefined
    return isRecord(part) && part['type'] === 'array' && !isRecord(part['items']) ? { ...part, items: {} } : part
  })
  return { ...tool, function: { ...tool.function, parameters: accepted } }
}
