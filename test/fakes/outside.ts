/**
 * One server that stands for every HTTP party outside the app: `TARVIO_OUTSIDE_BASE` points the app at it. A test scripts
 * the answers it needs and nothing else is answered, so it ends by checking that `unexpected` is empty.
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

export type Call = { route: string; url: string; headers: IncomingHttpHeaders; body: unknown }
export type Answer = (call: Call, response: ServerResponse) => void | Promise<void>

export async function startOutside() {
  const routes = new Map<string, Answer[]>()
  const calls: Call[] = []
  const unexpected: string[] = []

  const server = createServer(async (request, response) => {
    const url = request.url ?? '/'
    const route = `${request.method} ${url.slice(1).split('?')[0]}`
    const call = { route, url, headers: request.headers, body: parse(await readBody(request)) }
    calls.push(call)
    const answers = routes.get(route) ?? routes.get(route.replace(/[^/]*$/, '*')) ?? routes.get('*')
    if (!answers) {
      unexpected.push(route)
      return json({ error: { message: `unexpected ${route}` } }, 500)(call, response)
    }
    const answer = answers.length > 1 ? answers.shift() : answers[0] // the last answer repeats
    await answer?.(call, response)
  })
  // A busy computer would use a connection again just when it is closed for being idle.
  server.keepAliveTimeout = 0
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))

  return {
    base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** For those that speak over web sockets. */
    server,
    calls,
    unexpected,
    /** `route` is such as "POST api.openai.com/v1/chat/completions"; after its last slash, "*" stands for anything, and alone for every other. */
    on: (route: string, ...answers: Answer[]) => void routes.set(route, answers),
    stop: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

export function json(body: unknown, status = 200, headers: Record<string, string> = {}): Answer {
  return (_call, response) => {
    response.writeHead(status, { 'content-type': 'application/json', ...headers })
    response.end(JSON.stringify(body))
  }
}

export type ChatStep = string | { name: string; args: object }
type ChatRequest = { model: string; stream?: boolean; stream_options?: { include_usage?: boolean } }
type Usage = { prompt_tokens: number; completion_tokens: number; prompt_tokens_details?: { cached_tokens: number } }
const USAGE: Usage = { prompt_tokens: 10, completion_tokens: 5 }

type ChatOptions = {
  usage?: Usage
  /** Ends a streamed answer early: the connection breaks, or falls silent. */
  end?: 'cut' | 'hang'
  /** Milliseconds before each streamed chunk. */
  pause?: number
  /** A streamed answer ends only then. */
  endsAfter?: Promise<unknown>
  /** Why a streamed answer ends, when it is neither complete nor a call. */
  finishReason?: string
}

/**
 * A chat completion in OpenAI's form, streamed when the request asks for it. A step is a text or a tool call, whose
 * arguments are streamed in two pieces.
 */
export function chat(steps: ChatStep[], options: ChatOptions = {}): Answer {
  const calls = steps.filter((step) => typeof step !== 'string')
  return async (call, response) => {
    const { stream, model } = call.body as ChatRequest
    if (!stream) {
      const message = {
        role: 'assistant',
        content: steps.filter((step) => typeof step === 'string').join('') || null,
        ...(calls.length > 0 && { tool_calls: calls.map((step, index) => toolCall(index, step)) }),
      }
      const choices = [{ index: 0, message, finish_reason: calls.length > 0 ? 'tool_calls' : 'stop' }]
      const usage = withTotal(options.usage ?? USAGE)
      return json({ id: 'chat-1', created: 1, model, object: 'chat.completion', choices, usage })(call, response)
    }

    return chatDeltas(deltasOf(steps), options)(call, response)
  }
}

/** A streamed chat completion whose pieces are written down as they cross. */
export function chatDeltas(deltas: object[], options: ChatOptions = {}): Answer {
  const { usage = USAGE, end, pause, endsAfter } = options
  const calls = deltas.some((delta) => 'tool_calls' in delta)
  const finish_reason = options.finishReason ?? (calls ? 'tool_calls' : 'stop')
  return async (call, response) => {
    const request = call.body as ChatRequest
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const send = async (fields: object) => {
      if (pause) await new Promise((done) => setTimeout(done, pause))
      const chunk = { id: 'chat-1', created: 1, model: request.model, object: 'chat.completion.chunk', ...fields }
      response.write(`data: ${JSON.stringify(chunk)}\n\n`)
    }
    for (const delta of deltas) await send({ choices: [{ index: 0, delta, finish_reason: null }] })
    await endsAfter
    if (end === 'hang') return
    if (end === 'cut') return void response.destroy()
    await send({ choices: [{ index: 0, delta: {}, finish_reason }] })
    if (request.stream_options?.include_usage) await send({ choices: [], usage: withTotal(usage) })
    response.end('data: [DONE]\n\n')
  }
}

function withTotal(usage: Usage) {
  return { ...usage, total_tokens: usage.prompt_tokens + usage.completion_tokens }
}

function toolCall(index: number, { name, args }: Exclude<ChatStep, string>) {
  return { id: `call-${index + 1}`, type: 'function', function: { name, arguments: JSON.stringify(args) } }
}

function deltasOf(steps: ChatStep[]): object[] {
  let index = -1
  return steps.flatMap((step): object[] => {
    if (typeof step === 'string') return [{ role: 'assistant', content: step }]
    index++
    const call = toolCall(index, step)
    const text = call.function.arguments
    const half = Math.ceil(text.length / 2)
    return [
      { tool_calls: [{ index, ...call, function: { name: step.name, arguments: text.slice(0, half) } }] },
      { tool_calls: [{ index, function: { arguments: text.slice(half) } }] },
    ]
  })
}

async function readBody(request: AsyncIterable<Buffer>): Promise<string> {
  const pieces: Buffer[] = []
  for await (const piece of request) pieces.push(piece)
  return Buffer.concat(pieces).toString()
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
