/**
 * One scripted model behind the three APIs that the coding CLIs speak. It runs the command that the latest prompt names between
 * backquotes, tells what it printed, and knows the words that its conversation holds.
 */
import type { ServerResponse } from 'node:http'
import { type Answer, json } from '../fakes/outside.ts'

type Step = { text: string; command?: string }
/**
 * Each API fills its own list: `messages`, `input` or `contents`. The handlers take an absent one
 * as empty.
 */
type Body = {
  messages?: { content: unknown }[]
  input?: { type: string; role?: string; content?: unknown; output?: unknown }[]
  contents?: { parts: { text?: string; functionResponse?: unknown }[] }[]
  tools?: unknown[]
}

/**
 * Shared by the handlers and only ever raised, so ids do not repeat while the process lives: a
 * first Anthropic answer with a command uses `toolu_1` and `msg_2`.
 */
let count = 0

/**
 * Works on the JSON text of the messages, so one search serves all three shapes wherever the words
 * are nested.
 */
function nextStep(latest: unknown, conversation: unknown): Step {
  const text = JSON.stringify(latest)
  const isResult = /"type":"(?:tool_result|function_call_output)"/.test(text)
  const command = /Run `([^`]+)`/.exec(text)?.[1]
  // A result may itself quote a prompt with a command. Without the check for results, that command
  // would be asked for again.
  if (command && !isResult) return { text: 'I will.', command }
  const words = new Set(JSON.stringify(conversation).match(/word-\w+/g))
  const printed = isResult ? /printed-\w+/.exec(text)?.[0] : ''
  return { text: `I know ${[...words].join(', ') || 'nothing'}. ${printed ?? ''}` }
}

function stream(response: ServerResponse, events: object[], isNamed = true) {
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for (const event of events) {
    const name = isNamed ? `event: ${Object(event).type}\n` : ''
    // The empty line ends an event. Line breaks within the data are escaped by `JSON.stringify`,
    // so each event keeps to one `data:` line.
    response.write(`${name}data: ${JSON.stringify(event)}\n\n`)
  }
  response.end()
}

export const anthropic: Answer = (call, response) => {
  const { messages = [], tools = [] } = call.body as Body
  // A request without tools could not run a command, so it gets a fixed text as plain JSON instead
  // of a stream.
  if (!tools.length) return json({ content: [{ type: 'text', text: 'Title' }], role: 'assistant' })(call, response)
  const { text, command } = nextStep(messages.at(-1), messages)
  // The text is block 0 and the command, if there is one, block 1. The tool's input starts empty
  // and follows as JSON text in the delta.
  const blocks = [
    { block: { type: 'text', text: '' }, delta: { type: 'text_delta', text } },
    ...(command
      ? [
          {
            block: { type: 'tool_use', id: `toolu_${++count}`, name: 'Bash', input: {} },
            delta: { type: 'input_json_delta', partial_json: JSON.stringify({ command, description: 'Run it' }) },
          },
        ]
      : []),
  ]
  const usage = { input_tokens: 12, output_tokens: 5 }
  const message = { id: `msg_${++count}`, type: 'message', role: 'assistant', model: 'm', content: [], usage }
  stream(response, [
    { type: 'message_start', message },
    ...blocks.flatMap(({ block, delta }, index) => [
      { type: 'content_block_start', index, content_block: block },
      { type: 'content_block_delta', index, delta },
      { type: 'content_block_stop', index },
    ]),
    { type: 'message_delta', delta: { stop_reason: command ? 'tool_use' : 'end_turn' }, usage },
    { type: 'message_stop' },
  ])
}

export const openAi: Answer = (call, response) => {
  const { input = [] } = call.body as Body
  const { text, command } = nextStep(input.at(-1), input)
  const id = `${++count}`
  const output: object[] = [{ type: 'message', role: 'assistant', id, content: [{ type: 'output_text', text }] }]
  if (command) {
    // The CLI returns this id with the output, which ties the result to its call.
    const call_id = `call_${id}`
    output.push({
      type: 'function_call',
      id,
      call_id,
      name: 'exec_command',
      arguments: JSON.stringify({ cmd: command }),
    })
  }
  const usage = { input_tokens: 12, output_tokens: 5, total_tokens: 17 }
  stream(response, [
    { type: 'response.created', response: { id, status: 'in_progress' } },
    ...output.map((item, output_index) => ({ type: 'response.output_item.done', output_index, item })),
    { type: 'response.completed', response: { id, status: 'completed', output, usage } },
  ])
}

export const google: Answer = (call, response) => {
  const { contents = [] } = call.body as Body
  const { text } = nextStep(contents.at(-1), contents)
  const usageMetadata = { promptTokenCount: 12, candidatesTokenCount: 5, totalTokenCount: 17 }
  const candidates = [{ content: { role: 'model', parts: [{ text }] }, finishReason: 'STOP', index: 0 }]
  // These chunks have no `type`, so naming them would send `event: undefined`.
  stream(response, [{ candidates, usageMetadata }], false)
}
