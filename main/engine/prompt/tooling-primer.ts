/** Introduces the tools of a turn to the model, for those that do not take them in from the request alone. */
import { cutText } from '../../cut-text.ts'
import type { BuiltinTool } from '../builtin-tool.ts'

/**
 * The order counts: these open the list in this sequence when the turn has them, and so stay
 * within the limit below however many other tools there are.
 */
const FIRST_TOOLS = [
  'run_agent',
  'message_agent',
  'list_agents',
  'control_computer',
  'control_screen',
  'control_browser',
  'see_screen',
  'read_window',
  'execute_command',
]
/**
 * Tools beyond this number are only counted: with 65, the last line speaks of 5 additional ones.
 */
const TOOLS_LISTED = 60
/**
 * Counts names in the order of the schema, required or not.
 */
const PARAMETERS_LISTED = 8
const MAX_DESCRIPTION_LENGTH = 180

export function buildApiToolingPrimer(tools: readonly BuiltinTool[]): string {
  // A name that no tool bears gives an empty list, which flatMap drops, so there is no gap in the
  // order.
  const first = FIRST_TOOLS.flatMap((name) => tools.find((tool) => tool.name === name) ?? [])
  // Compares the objects, not the names: a second tool of the same name still appears among the
  // rest.
  const ordered = [...first, ...tools.filter((tool) => !first.includes(tool))]
  const more = ordered.length - TOOLS_LISTED
  return [
    '<tarvio_api_tooling>',
    'You run through Tarvio API chat. The tools listed here are real local Tarvio functions and MCP tools, exposed by this server.',
    'Use native OpenAI-style function calls whenever the provider supports them. Never describe a call, or claim that something was done, before its result has come back.',
    'If the provider cannot emit native tool_calls and you need a tool, emit exactly one fallback call and no surrounding prose:',
    '<tool_call>{"name":"tool_name","arguments":{"arg":"value"}}</tool_call>',
    'Tarvio parses that fallback, runs the tool, hides the raw tag from the user and continues with the result.',
    'Routing: multi-step native desktop work goes through control_computer, smaller native app interactions through control_screen, websites through control_browser.',
    '<available_tools>',
    ...ordered.slice(0, TOOLS_LISTED).map(describeTool),
    ...(more > 0 ? [`- ... ${more} additional tools are available through the native tool schema.`] : []),
    '</available_tools>',
    '</tarvio_api_tooling>',
  ].join('\n')
}

/**
 * Marks optional parameters with a question mark, as in "path, limit?". When the schema describes
 * no properties, the required names are listed as they stand.
 */
function describeTool({ name, description, parameters: { properties, required } }: BuiltinTool): string {
  const names = Object.keys(properties)
  const parameters = names.length > 0 ? names.map((name) => (required.includes(name) ? name : `${name}?`)) : required
  const listed = parameters.slice(0, PARAMETERS_LISTED).join(', ')
  return `- ${name}({${listed}}): ${cutText(description.replace(/\s+/g, ' '), MAX_DESCRIPTION_LENGTH)}`
}
