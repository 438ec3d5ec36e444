/** What other programs and web sites may send to a server or socket of the app, as bytes: much of it is no proper request. */
import { connect } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { Listener } from './app-listeners.ts'
import { type HostileValues, unpack } from './hostile-values.ts'
import type { Random } from './random.ts'

const ANSWERED_WITHIN_MS = 300
/** For the first word of an answer on a busy computer. */
const MAX_SILENCE_MS = 10_000
const MEGABYTE = 1_048_576

const PATHS = [
  '/',
  '/auth-callback?code=x&state=x&__clerk_ticket=x',
  '/oauth2callback?code=x&state=x',
  '/oauth2callback?error=x',
  '/desktop-auth.html?session=x',
  '/public/config',
  '/poll/x',
  '/poll/',
  '/auth/machine-token',
  '/fapi/v1/client',
  '/sync/chats',
  '/../../../../private/secret.txt',
  '/%2e%2e/%2e%2e/private/secret.txt',
  '/%00',
  '/%',
  '//evil.example/',
  'http://evil.example/',
  '*',
  `/${'a'.repeat(50_000)}`,
]
/** What the servers do for programs that know their tokens. */
const GUARDED = [
  'POST /api/mcp-tool',
  'POST /tool',
  'POST /hooks/agent',
  'GET /.well-known/agent.json',
  'GET /agents/agent',
  'POST /agents/agent/tasks',
  'POST /process-external',
  'GET /auth/machine-token',
  'GET /status',
  'POST /api/command',
  'GET /bridge?token=x',
  'GET /peers',
  'GET /whatsapp/qr',
  'POST /push-to-thread',
  'POST /connectors/reconnect-all',
  'GET /pairing/pending',
  'POST /pairing/x/verify',
  'POST /pairing/x/approve',
  'POST /peers/x/forget',
  'POST /connectors/x/stop',
  'POST /bridge/respawn',
]
const METHODS = ['GET', 'POST', 'OPTIONS', 'DELETE', 'CONNECT', 'GARBAGE']
const UPGRADE = 'upgrade: websocket\r\nconnection: upgrade\r\nsec-websocket-key: eA==\r\nsec-websocket-version: 13'
const HEADERS = [
  'origin: https://evil.example',
  'origin: null',
  'authorization: Bearer x',
  'authorization: Bearer a.b.c',
  `authorization: Bearer ${'x'.repeat(8_000)}`,
  'cookie: __proto__=x',
  UPGRADE,
  'content-length: 99999999999',
  'content-length: -1',
  'transfer-encoding: chunked',
  `x: ${'x'.repeat(100_000)}`,
]
const VAULT_METHODS = ['search', 'read', 'write', 'link', 'graph', 'lint', '__proto__'].map((name) => `vault.${name}`)

/** A message that is not allowed has to be refused. */
export type HostileMessage = { bytes: string; isAllowed: boolean }

/** All that needs a token, each without one, with a wrong one, and as the beginning of a web socket. */
export function makeRequestsWithoutToken(port: number): string[] {
  return GUARDED.flatMap((asked) =>
    ['accept: */*', 'authorization: Bearer x', UPGRADE].map(
      (header) => `${asked} HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\n${header}\r\ncontent-length: 2\r\n\r\n{}`,
    ),
  )
}

export function makeHttpRequest(random: Random, values: HostileValues, port: number): HostileMessage {
  const host = random.pick([`127.0.0.1:${port}`, `evil.example:${port}`, ''])
  const bodies = ['', values.args(), `session=x&key=x&email=${values.value()}`, 'x'.repeat(2 * MEGABYTE)]
  const body = unpack(random.pick(bodies))
  const isGuarded = random.chance(0.5)
  const asked = isGuarded ? random.pick(GUARDED) : `${random.pick(METHODS)} ${random.pick(PATHS)}`
  const lines = [
    `${asked} HTTP/1.1`,
    ...(host && [`host: ${host}`]),
    ...(random.chance(0.5) ? [`content-length: ${Buffer.byteLength(body)}`] : []),
    ...Array.from({ length: random.below(3) }, () => random.pick(HEADERS)),
  ]
  return { bytes: `${lines.join('\r\n')}\r\n\r\n${body}`, isAllowed: !isGuarded && !host.startsWith('evil') }
}

export function makeLines(random: Random, values: HostileValues): HostileMessage {
  const call = () =>
    `{"id":${values.value()},"method":"${random.pick(VAULT_METHODS)}","params":${values.args().slice(1, -1) || '{}'}}`
  const makers = [call, call, call, () => values.args(), () => 'x'.repeat(random.pick([10, 17 * MEGABYTE]))]
  const lines = Array.from({ length: 1 + random.below(3) }, () => random.pick(makers)())
  return { bytes: `${unpack(lines.join('\n'))}\n`, isAllowed: true }
}

/** Answers what came back until the other side had nothing more to say, or its time was up. */
export async function sendBytes(listener: Listener, bytes: string): Promise<string> {
  const socket = 'port' in listener ? connect(listener.port, '127.0.0.1') : connect(listener.path)
  let answer = ''
  socket.setEncoding('utf8').on('data', (text: string) => {
    answer += text
  })
  const closed = new Promise<void>((resolve) => socket.on('close', () => resolve()))
  socket.on('error', () => {}) // refused in the middle of it
  socket.write(bytes)
  await Promise.race([closed, wait(ANSWERED_WITHIN_MS)])
  socket.destroy()
  return answer
}

/** Answers how the answer begins. */
export async function readStatus(port: number, bytes: string): Promise<string> {
  const socket = connect(port, '127.0.0.1')
  const { promise, resolve } = Promise.withResolvers<string>()
  socket.setEncoding('utf8').once('data', resolve)
  for (const end of ['error', 'close']) socket.once(end, () => resolve(''))
  socket.setTimeout(MAX_SILENCE_MS, () => resolve(''))
  socket.write(bytes)
  return promise.finally(() => socket.destroy())
}
