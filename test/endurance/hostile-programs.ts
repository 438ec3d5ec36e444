/**
 * Starts the app as others do: coding CLIs as an MCP server, and a browser as the way to its extension. What these send was
 * written by models, or by whatever has taken them over.
 */
import { spawn } from 'node:child_process'
import { text } from 'node:stream/consumers'
import { parseJson } from '../../main/parse-json.ts'
import { TARVIO } from '../app/device.ts'
import { type HostileValues, unpack } from './hostile-values.ts'
import type { Random } from './random.ts'

const MCP_SERVERS = ['--tarvio-connectors-mcp', '--tarvio-capabilities-mcp', '--tarvio-cua-mcp', '--tarvio-vault-mcp']
const NATIVE_HOST = '--chrome-native-host'
const MAX_RUN_MS = 90_000
const MAX_CALLS = 20

export type ProgramRun = { flag: string; sent: string; output: string; errors: string; fault: string | null }

export class HostilePrograms {
  readonly #random: Random
  readonly #values: HostileValues
  readonly #environment: NodeJS.ProcessEnv
  /** The names of each server's tools. */
  readonly #tools = new Map<string, string[]>()

  constructor(random: Random, values: HostileValues, environment: NodeJS.ProcessEnv) {
    this.#random = random
    this.#values = values
    this.#environment = environment
  }

  async attack(): Promise<ProgramRun> {
    const flag = this.#random.pick([...MCP_SERVERS, NATIVE_HOST])
    if (flag === NATIVE_HOST) return this.#run(flag, this.#makeNativeMessages())
    const tools = this.#tools.get(flag) ?? (await this.#listTools(flag))
    this.#tools.set(flag, tools)
    return this.#run(flag, Buffer.from(this.#makeMcpMessages(tools)))
  }

  async #listTools(flag: string): Promise<string[]> {
    const { output } = await this.#run(flag, Buffer.from('{"jsonrpc":"2.0","id":1,"method":"tools/list"}\n'))
    const answer = parseJson(output) as { result?: { tools: { name: string }[] } } | undefined
    return answer?.result?.tools.map(({ name }) => name) ?? []
  }

  #makeMcpMessages(tools: string[]): string {
    const [random, values] = [this.#random, this.#values]
    const call = () => {
      const args = random.chance(0.7) ? values.nearlyUsualRecord() : values.value()
      return `{"jsonrpc":"2.0","id":${random.below(1e6)},"method":"tools/call","params":{"name":${JSON.stringify(random.pick(tools))},"arguments":${args}}}`
    }
    const other = () =>
      random.pick([values.args(), values.value(), `{"id":${values.value()},"method":${values.value()}}`, '{', ''])
    const lines = Array.from({ length: 1 + random.below(MAX_CALLS) }, () =>
      tools.length && random.chance(0.8) ? call() : other(),
    )
    const start = random.chance(0.1) ? `Content-Length: ${random.pick(['-1', '0', '99999999999999', 'x'])}\r\n\r\n` : ''
    return `${start}${unpack(lines.join('\n'))}\n`
  }

  #makeNativeMessages(): Buffer {
    const random = this.#random
    const messages = Array.from({ length: 1 + random.below(5) }, () => {
      const message = Buffer.from(unpack(random.pick([this.#values.value(), '{"type":"get_config"}', '{', ''])))
      const length = Buffer.alloc(4)
      length.writeUInt32LE(random.pick([message.length, message.length, message.length, 0, 0xffffffff]))
      return [length, message]
    })
    return Buffer.concat(messages.flat())
  }

  async #run(flag: string, bytes: Buffer): Promise<ProgramRun> {
    const child = spawn(TARVIO, [flag], { env: this.#environment, cwd: this.#environment.HOME, timeout: MAX_RUN_MS })
    child.stdin.on('error', () => {}) // it has ended before it had read all
    child.stdin.end(bytes)
    const ended = new Promise<string | null>((resolve) =>
      child.once('exit', (code, signal) => resolve(code === 0 ? null : `ends with ${code ?? signal}`)),
    )
    const [output, errors, fault] = await Promise.all([text(child.stdout), text(child.stderr), ended])
    return { flag, sent: bytes.toString(), output, errors, fault }
  }
}
