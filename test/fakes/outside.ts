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
    const answers = routes.get(route)
    if (!answers) {
      unexpected.push(route)
      return json({ error: { message: `unexpected ${route}` } }, 500)(call, response)
    }
    const answer = answers.length > 1 ? answers.shift() : answers[0] // the last answer repeats
    await answer?.(call, response)
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))

  return {
    base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    calls,
    unexpected,
    /** `route` is such as "POST api.openai.com/v1/chat/completions". */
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
