import type { ChatCompletionFunctionTool } from 'openai/resources/chat/completions'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { jsonSchemaToToolParameters } from './plain-parameters.ts'
import { allowsAnything, withoutReferences } from './schema-references.ts'

const ALTERNATIVES = ['oneOf', 'anyOf', 'allOf']
const REFUSED_AT_TOP = [...ALTERNATIVES, 'not', 'enum']
/** OpenAI's. */
const MAX_DESCRIPTION_LENGTH = 1_024
/** Generated servers often have others, such as "$filter". */
const PARAMETER_OF_CLAUDE = /^[\w.-]{1,64}$/

/**
 * Services refuse the whole request when they don't accept one of its tools, and the servers that users add often have such
 * tools. What is left out here only tells the model more exactly what the tool checks itself.
 */
export function acceptedTool(tool: ChatCompletionFunctionTool, model: string): ChatCompletionFunctionTool {
  const { description, parameters, ...named } = tool.function
  const isCut = description && /^(?:.*\/)?(?:gpt-|o\d)/i.test(model)
  const accepted = parameters && acceptedParameters(parameters, model)
  return {
    ...tool,
    function: {
      ...named,
      ...(description && { description: isCut ? cutText(description, MAX_DESCRIPTION_LENGTH) : description }),
      ...(accepted && { parameters: accepted }),
    },
  }
}

/** Undefined for a tool that takes nothing, where the service wants it so. */
export function acceptedParameters(given: Record<string, unknown>, model: string) {
  const isForGemini = /gemini/i.test(model)
  const parameters = isForGemini ? (withoutReferences(given) as typeof given) : given
  const top = Object.entries(parameters).filter(([name]) => !REFUSED_AT_TOP.includes(name))
  const alternatives = ALTERNATIVES.flatMap((name) => parameters[name] ?? []).filter(isRecord)
  const described = Object.assign({}, ...alternatives.map((each) => each['properties']), parameters['properties'])
  const isAccepted = (name: string) => PARAMETER_OF_CLAUDE.test(name) || !/claude/i.test(model)
  const properties = Object.fromEntries(Object.entries(described).filter(([name]) => isAccepted(name)))
  const { required } = parameters
  const plain = {
    ...Object.fromEntries(top),
    type: 'object',
    properties,
    ...(Array.isArray(required) && { required: required.filter((name) => Object.hasOwn(properties, name)) }),
  }
  const accepted = JSON.parse(
    JSON.stringify(isForGemini ? jsonSchemaToToolParameters(plain) : plain),
    (name, part: unknown) => {
      if (isForGemini && isRefusedByGemini(name, part)) return undefined
      if (isForGemini && name === 'properties') return withTypes(part)
      const isListOfAnything = isRecord(part) && part['type'] === 'array' && !hasMembers(part['items'])
      return isListOfAnything ? { ...part, items: isForGemini ? { type: 'string' } : {} } : part
    },
  )
  return isForGemini && !accepted.properties ? undefined : accepted
}

/** Google's models know choices among texts alone, none of them empty, and no object without members. */
function isRefusedByGemini(name: string, part: unknown): boolean {
  if (name === 'enum') return Array.isArray(part) && !part.every((choice) => isText(choice) && choice !== '')
  return name === 'properties' && !hasMembers(part)
}

/** Google's models want to know of which type each value is. */
function withTypes(properties: unknown) {
  const typed = Object.entries(Object(properties)).map(([name, part]) => [
    name,
    isRecord(part) && allowsAnything(part) ? { ...part, type: 'string' } : part,
  ])
  return Object.fromEntries(typed)
}

function hasMembers(part: unknown): boolean {
  return isRecord(part) && Object.keys(part).length > 0
}
