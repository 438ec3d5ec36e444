/** Answers as the models behind the coding CLIs do, each in the form of its maker, with what the prompt asks for. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

type Json = Record<string, unknown>
type ClaudeBlock = { type?: string; text?: string; content?: unknown }
type ClaudeRequest = { model?: string; messages?: { content: string | ClaudeBlock[] }[] }
type CodexItem = { type?: string; role?: string; content?: { text?: string }[]; output?: unknown }
type GeminiPart = { text?: string; functionResponse?: { response: unknown } }

/**
 * What the model does next, still without the form of any maker.
 */
type Step = { text: string } | { tool: string; input: Json }
/**
 * An empty name stands for an event that is sent without an `event:` line.
 */
type AnswerEvent = [name: string, data: Json]

/** The programs put texts of their own around it. */
const isPrompt = ({ text = '' }: { text?: string }) => text.includes('Task: ')

/**
 * "run: touch a" makes the model call the shell, "call: vault_search {...}" a tool of `tarvio_vault`, "say: Hello" answers that. Any
 * other prompt, and the result of a call, is answered with how many prompts the model has been told of by then.
 */
function chooseStep(
  last: string,
  isResult: boolean,
  prompts: number,
  shell: string,
  nameTool: (tool: string) => string,
): Step {
  // Without the `s` flag the command ends with its line, while `say` below takes all that follows:
  // "say: a", a line break and "b" are answered with both lines.
  const command = /run: (.+)/.exec(last)?.[1]
  const answer = /say: (.+)/s.exec(last)?.[1]
  const call = /call: (\w+) (\{.*\})/.exec(last)
  // A result is never searched for orders: output that happens to contain "run: " would otherwise
  // start a call again and again. If a prompt holds several orders, `run` goes before `call` and
  // `call` before `say`. Codex's shell tool names its argument `cmd`, the others `command`.
  if (!isResult && command) return { tool: shell, input: shell === 'exec_command' ? { cmd: command } : { command } }
  if (!isResult && call) return { tool: nameTool(call[1]!), input: JSON.parse(call[2]!) }
  if (!isResult && answer) return { text: answer }
  return { text: `${isResult ? `It said ${last.slice(0, 200)}. ` : ''}Prompts so far: ${prompts}.` }
}

const usage = { input_tokens: 10, output_tokens: 5 }

/**
 * Nothing is remembered between requests, as the CLI sends the whole conversation each time.
 */
function answerClaude({ messages = [], model }: ClaudeRequest, id: number): AnswerEvent[] {
  const blocks = messages.flatMap(({ content }): ClaudeBlock[] =>
    typeof content === 'string' ? [{ text: content }] : content,
  )
  // Only a result after the latest prompt counts. With a prompt, its call, its result and then a
  // second prompt, `latest` is 3 and the slice holds no result, so the second prompt gets a step
  // of its own. Without any prompt, `latest` is -1 and the text is empty unless the last block is
  // a result.
  const latest = blocks.findLastIndex(isPrompt)
  const result = blocks.slice(latest).find(({ type }) => type === 'tool_result')
  const text = result ? JSON.stringify(result.content) : (blocks[latest]?.text ?? '')
  const prompts = blocks.filter(isPrompt).length
  const step = chooseStep(text, !!result, prompts, 'Bash', (tool) => `mcp__tarvio_vault__${tool}`)
  const isCall = 'tool' in step
  const block = isCall
    ? { type: 'tool_use', id: `toolu_${id}`, name: step.tool, input: {} }
    : { type: 'text', text: '' }
  // The block opens empty, and its whole content follows in a single delta; a tool's input travels
  // there as JSON text.
  const delta = isCall
    ? { type: 'input_json_delta', partial_json: JSON.stringify(step.input) }
    : { type: 'text_delta', text: step.text }
  const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model, content: [], usage }
  const events = [
    { type: 'message_start', message },
    { type: 'content_block_start', index: 0, content_block: block },
    { type: 'content_block_delta', index: 0, delta },
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason: isCall ? 'tool_use' : 'end_turn' }, usage },
    { type: 'message_stop' },
  ]
  return events.map((event) => [event.type, event])
}

/**
 * Here the last item alone decides whether a result is being answered. Otherwise the text is the
 * last one with the role of the user, whether it is a prompt or not.
 */
function answerCodex({ input = [] }: { input?: CodexItem[] }, id: number): AnswerEvent[] {
  const texts = input.filter(({ role }) => role === 'user').flatMap(({ content = [] }) => content)
  const { type = '', output } = input.at(-1) ?? {}
  const isResult = type.endsWith('_output')
  const text = isResult ? JSON.stringify(output) : (texts.at(-1)?.text ?? '')
  const step = chooseStep(text, isResult, texts.filter(isPrompt).length, 'exec_command', (tool) => tool)
  const call = { type: 'function_call', id: `fc_${id}`, call_id: `call_${id}`, status: 'completed' }
  // Codex gets a tool of the MCP server by its bare name with the server as namespace; its own
  // shell tool has none.
  const namespace = 'tool' in step && step.tool !== 'exec_command' ? { namespace: 'mcp__tarvio_vault' } : {}
  const item =
    'tool' in step
      ? { ...call, ...namespace, name: step.tool, arguments: JSON.stringify(step.input) }
      : { type: 'message', id: `m_${id}`, role: 'assistant', content: [{ type: 'output_text', text: step.text }] }
  const response = { id: `r_${id}`, output: [item], usage: { ...usage, total_tokens: 15 } }
  return [
    ['response.created', { type: 'response.created', response: { id: response.id } }],
    ['response.output_item.done', { type: 'response.output_item.done', output_index: 0, item }],
    ['response.completed', { type: 'response.completed', response }],
  ]
}

/**
 * Looks for a result or a prompt in the last content only, but counts the prompts in all of them.
 * The answer is one event, with call or text complete.
 */
function answerGemini({ contents = [] }: { contents?: { parts: GeminiPart[] }[] }): AnswerEvent[] {
  const last = contents.at(-1)?.parts ?? []
  const result = last.find((part) => part.functionResponse)?.functionResponse
  const text = result ? JSON.stringify(result.response) : (last.findLast(isPrompt)?.text ?? '')
  const prompts = contents.flatMap(({ parts }) => parts).filter(isPrompt).length
  const step = chooseStep(text, !!result, prompts, 'run_shell_command', (tool) => `mcp_tarvio_vault_${tool}`)
  const part = 'tool' in step ? { functionCall: { name: step.tool, args: step.input } } : { text: step.text }
  const candidate = { index: 0, finishReason: 'STOP', content: { role: 'model', parts: [part] } }
  return [['', { candidates: [candidate], usageMetadata: { promptTokenCount: 10, candidatesTokenCount: 5 } }]]
}

/**
 * Port 0 lets the system pick a free one, so the address is read only once the server listens.
 */
export async function startScriptedModels(): Promise<{ port: number; close(): void }> {
  let answers = 0
  const server = createServer(async (request, response) => {
    let text = ''
    for await (const chunk of request) text += chunk
    const body = text ? JSON.parse(text) : {}
    const url = request.url ?? ''
    // Gives each answer ids of its own, so that a call and its result can't be confused with
    // earlier ones in the conversation.
    const id = answers++
    // The address tells which maker's form is wanted. "/v1/messages?beta=true" matches,
    // "/v1/messages/count_tokens" doesn't and gets a 404. The capital G lets
    // "streamGenerateContent" through but not "generateContent", as the answer is a stream.
    const events = /messages(\?|$)/.test(url)
      ? answerClaude(body, id)
      : url.includes('/responses')
        ? answerCodex(body, id)
        : url.includes('GenerateContent')
          ? answerGemini(body)
          : null
    response.writeHead(events ? 200 : 404, { 'content-type': events ? 'text/event-stream' : 'application/json' })
    for (const [name, event] of events ?? []) {
      // The empty line ends an event; without it the CLI would go on waiting for the rest.
      response.write(`${name && `event: ${name}\n`}data: ${JSON.stringify(event)}\n\n`)
    }
    response.end(events ? '' : '{}')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return { port: (server.address() as AddressInfo).port, close: () => server.close() }
}
