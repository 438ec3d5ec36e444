/*
 * Runs an MCP server as a child process and exchanges JSON-RPC messages with it through stdin and
 * stdout, while its stderr goes to the log. The constructor starts the program and connects its
 * streams, so there is no separate step for opening. Two flags govern the end: one falls when the
 * process fails or exits, the other rises when the app calls close(). The handler's onClose is
 * called at most once, and only for an end that the app did not ask for.
 */
import type { ChildProcess } from 'node:child_process'
import type { McpProgram } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { ByteLines } from '../../byte-lines.ts'
import { stopProcessGroup } from '../../programs/run-program.ts'
import { closeOutputAfterExit, spawnWithApp } from '../../programs/spawn-with-app.ts'
import { type JsonRpcMessage, readJsonRpcMessages } from './json-rpc.ts'
import type { McpTransport, TransportHandlers, TransportServices } from './mcp-transport.ts'

const MAX_LOGGED_LENGTH = 200
const TAG = 'mcp-stdio'

/** A server that is a program of this computer. It writes each message on a line of its own, and so does the app. */
export class StdioTransport implements McpTransport {
  readonly #child: ChildProcess
  readonly #handlers: TransportHandlers
  readonly #log: (message: string) => void
  /**
   * Resolved by #end, so that close() can wait for the process.
   */
  readonly #ended = Promise.withResolvers<void>()
  #isConnected = true
  #isClosed = false

  constructor({ command, args = [], env, cwd }: McpProgram, handlers: TransportHandlers, services: TransportServices) {
    this.#handlers = handlers
    this.#log = (message) => services.log(TAG, message)
    // Entries of env win over those of the app's environment.
    this.#child = spawnWithApp(command, args, {
      env: { ...services.environment, ...env },
      cwd,
      stdio: ['pipe', 'pipe', 'pipe'],
    })
    // An error and a close may both arrive for the same process; #end acts on the first only.
    this.#child.once('error', (error) => this.#end(`child error cmd=${command}: ${error.message}`))
    closeOutputAfterExit(this.#child)
    this.#child.once('close', (code, signal) => this.#end(`child exit code=${code} signal=${signal} cmd=${command}`))
    // Without a listener, Node would throw this error as an uncaught exception, for instance when
    // the program has gone before a write.
    this.#child.stdin?.on('error', () => {}) // whoever sends is told
    forEachLine(this.#child.stdout, (line) => this.#receive(line))
    forEachLine(this.#child.stderr, (line) => this.#log(`[${command}] ${line}`))
  }

  async send(message: JsonRpcMessage): Promise<void> {
    const { stdin } = this.#child
    if (!this.#isConnected || this.#isClosed || !stdin) throw new Error('StdioTransport not connected')
    // Resolves when the line is written, not when it is answered: answers come through onMessage.
    // JSON.stringify escapes line breaks inside strings, so a message can't fall apart into two
    // lines.
    await new Promise<void>((resolve, reject) =>
      stdin.write(`${JSON.stringify(message)}\n`, (error) => (error ? reject(error) : resolve())),
    )
  }

  /** The program is asked to end, and after three seconds it has. */
  async close(): Promise<void> {
    if (this.#isClosed) return
    // Set before the process is stopped, so that #end stays silent and messages still arriving are
    // dropped.
    this.#isClosed = true
    if (!this.#isConnected) return
    stopProcessGroup(this.#child)
    await this.#ended.promise
  }

  #receive(line: string) {
    if (this.#isClosed) return
    try {
      for (const message of readJsonRpcMessages(JSON.parse(line))) this.#handlers.onMessage(message)
    } catch (error) {
      // A line that is not JSON, such as a greeting on stdout, is logged and skipped; the
      // connection stays open.
      this.#log(`JSON parse failed: ${errorMessage(error)} line="${line.slice(0, MAX_LOGGED_LENGTH)}"`)
    }
  }

  #end(report: string) {
    if (!this.#isConnected) return
    this.#isConnected = false
    this.#ended.resolve()
    if (this.#isClosed) return
    this.#log(report)
    this.#handlers.onClose()
  }
}

function forEachLine(stream: ChildProcess['stdout'], handle: (line: string) => void) {
  const lines = new ByteLines()
  const handleFilled = (line: string) => line.trim() && handle(line.trim())
  stream?.on('data', (bytes: Buffer) => lines.add(bytes).forEach(handleFilled))
  // The last line counts even if no line break follows it.
  stream?.on('end', () => handleFilled(lines.takeRest()))
}
