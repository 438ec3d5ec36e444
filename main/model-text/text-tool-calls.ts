/**
 * Many open models write a tool call into their answer instead of the field that is meant for it, each family in a form of
 * its own. These parsers find such calls, so that they can be run, and cut out of what the user reads.
 */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseWrittenJson } from './json-reply.ts'
import { findBlocks } from './tool-call-blocks.ts'

export type ToolCallDialect = 'harmony_channel' | 'harmony' | 'hermes' | 'json_fence' | 'react' | 'direct_xml_tool'

export type TextToolCall = {
  name: string
  /** A record, but for what some models write instead. */
  arguments: unknown
  /** Where the call stands in the text; `end` is the first position after it. */
  start: number
  end: number
}

export type TextToolCallParse = { calls: TextToolCall[]; dialect: ToolCallDialect | null }

/** Answers the calls of the first dialect that is found in the text. */
export function parseTextToolCalls(text: string): TextToolCallParse {
  for (const parse of PARSERS) {
    const found = parse(text)
    if (found.calls.length > 0) return found
  }
  return { calls: [], dialect: null }
}

/** The calls stand in the order of the text. */
export function stripToolCallSpans(text: string, calls: TextToolCall[]): string {
  if (calls.length === 0) return text
  const ends = [0, ...calls.map(({ end }) => end)]
  const rest = ends.map((end, place) => text.slice(end, calls[place]?.start)).join('')
  return rest.replace(/\n{3,}/g, '\n\n').trim()
}

/** Arguments as models write them: JSON, but often with keys that lack their quotes. */
export function parseLenientArguments(text: string): Record<string, unknown> | undefined {
  const trimmed = text.trim()
  if (!trimmed) return {}
  const value = parseWrittenJson(trimmed)
  if (isRecord(value)) return value
  const quoted = parseWrittenJson(
    trimmed.replace(TEXTS_AND_BARE_KEYS, (text, before, key) => (key ? `${before}"${key}"` : text)),
  )
  return isRecord(quoted) ? quoted : undefined
}

/** A text that was cut off reaches to the end. Else each quote in it would be taken for the beginning of another one. */
const TEXTS_AND_BARE_KEYS = /"(?:[^"\\]|\\[\s\S])*(?:"|\\?$)|([{,]\s*)([A-Za-z_]\w*)(?=\s*:)/g

// ---- the dialects

type Dialect = {
  name: ToolCallDialect
  opening: RegExp
  closing: RegExp | ((opening: RegExpExecArray) => RegExp)
  /** A call is left out when it has no name or no arguments that can be read. */
  read: (body: string, opening: RegExpExecArray) => { name?: unknown; arguments?: unknown }
}

function createParser({ name: dialect, opening, closing, read }: Dialect) {
  const closingOf = typeof closing === 'function' ? closing : () => closing
  return (text: string): TextToolCallParse => {
    const calls: TextToolCall[] = []
    for (const block of findBlocks(text, opening, closingOf)) {
      const call = read(block.body, block.opening)
      if (!isText(call.name) || call.arguments === undefined) continue
      const name = call.name.replace(/^(functions|tools)\./, '')
      calls.push({ name, arguments: call.arguments, start: block.start, end: block.end })
    }
    return { calls, dialect: calls.length > 0 ? dialect : null }
  }
}

/** `<|channel|>commentary to=functions.search<|message|>{"query":"x"}<|call|>` */
export const parseHarmonyChannelCalls = createParser({
  name: 'harmony_channel',
  opening: /<\|channel\|>\s*commentary\s+to=([^\s<|]+)/g,
  closing: /<\|call\|>/g,
  read(body, [, name]) {
    const message = /<\|message\|>(.*)/s.exec(body)?.[1]
    return { name, arguments: message === undefined ? undefined : parseLenientArguments(message) }
  },
})

const CLOSED_PARENTHESIS = /\)\s*<\|>/g
const CLOSED_BRACE = /\}\s*<\|>/g

/** `<|tool|>search({"query":"x"})<|>` or `<|tool|>search {"query":"x"}<|>` */
export const parseHarmonyCalls = createParser({
  name: 'harmony',
  opening: /<\|tool\|>\s*([\w.-]+)\s*([({])/g,
  closing: ([, , bracket]) => (bracket === '(' ? CLOSED_PARENTHESIS : CLOSED_BRACE),
  read: (body, [, name, bracket]) => ({ name, arguments: parseLenientArguments(bracket === '(' ? body : `{${body}}`) }),
})

/** `<tool_call>{"name":"search","arguments":{"query":"x"}}</tool_call>` or `<tool_call>search({query:"x"})</tool_call>` */
export const parseHermesCalls = createParser({
  name: 'hermes',
  opening: /<tool_call>(?!`(?!`))/g, // with a backtick behind it, the tag is only mentioned
  closing: /<\/tool_call>/g,
  read(body) {
    const call = parseWrittenJson(body)
    if (isRecord(call)) {
      const given = call['arguments']
      return { name: call['name'], arguments: isText(given) ? parseWrittenJson(given) : isRecord(given) ? given : {} }
    }
    const [, name, given = ''] = /^([\w.-]+)\s*\((.*)\)$/s.exec(body.trim()) ?? []
    return { name, arguments: parseLenientArguments(given) }
  },
})

/** A fenced block that is tagged as a call or as JSON and holds a call, or a record whose `tool_call` is one. */
export const parseJsonFenceCalls = createParser({
  name: 'json_fence',
  opening: /```(?:tool_call|tool|json)\s*\n/g,
  closing: /\n```/g,
  read(body) {
    const record = parseWrittenJson(body)
    if (!isRecord(record)) return {}
    const call = isRecord(record['tool_call']) ? record['tool_call'] : record
    const given = call['arguments'] ?? call['parameters'] ?? call['args']
    if (given === undefined) return { name: call['name'], arguments: {} }
    return {
      name: call['name'],
      arguments: isText(given) ? parseWrittenJson(given) : isRecord(given) ? given : undefined,
    }
  },
})

/** A line "Action: search", a line "Action Input: {...}", and then something else. */
export const parseReactCalls = createParser({
  name: 'react',
  // It may begin with blank lines. The look-behind holds at the first of them only, so that they are read once.
  // The input may begin on a later line, or be empty.
  opening: /(?<=^|\S[^\S\n]*\n)\s*Action:\s*([\w.-]+)[^\S\n]*\n\s*Action\s*Input:(?:\s*(?=\{))?/g,
  closing: /(?=\n\s*(?:Observation:|Action:|Thought:|$))/gm,
  read: (body, [, name]) => ({ name, arguments: parseLenientArguments(body) }),
})

/** The tools that are offered to such models as tags, and the argument that stands between them. */
const DIRECT_XML_TOOLS: Record<string, { argument: string; closing: RegExp }> = {
  control_screen: { argument: 'instruction', closing: /<\/control_screen>/g },
  control_browser: { argument: 'instruction', closing: /<\/control_browser>/g },
  control_computer: { argument: 'task', closing: /<\/control_computer>/g },
}

/** `<control_browser>Open the news</control_browser>` */
export const parseDirectXmlToolCalls = createParser({
  name: 'direct_xml_tool',
  opening: /<(control_(?:screen|browser|computer))\b[^<>]*>(?!`(?!`))/g,
  closing: ([, tag]) => DIRECT_XML_TOOLS[tag!]!.closing,
  read(body, [, tag]) {
    const task = body.trim()
    return { name: tag, arguments: task ? { [DIRECT_XML_TOOLS[tag!]!.argument]: task } : undefined }
  },
})

const PARSERS = [
  parseHarmonyChannelCalls,
  parseHarmonyCalls,
  parseHermesCalls,
  parseJsonFenceCalls,
  parseReactCalls,
  parseDirectXmlToolCalls,
]
