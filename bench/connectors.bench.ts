/*
 * Times how long an MCP client needs to start a server over stdio, list its tools and close again.
 * The app's own connector server is measured beside a minimal server in a bare Node process, both
 * through the same client code, so the difference is what the app adds. Both run with a temporary
 * home folder, which is removed at the end even if a run fails.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 5
const TARVIO = join(import.meta.dirname, '../bin/tarvio')
/**
 * Source for `node -e`. It returns the client's own protocol version, so the handshake succeeds
 * with whatever version the client asks for, and answers other requests with no tools.
 * Notifications have no id and get no answer. The doubled backslash leaves `\n` in the child's
 * source.
 */
const BARE_SERVER = `
  process.stdin.on('data', (lines) => {
    for (const line of String(lines).trim().split('\\n')) {
      const { id, method, params } = JSON.parse(line)
      const result = method === 'initialize'
        ? { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'bare', version: '1' } }
        : { tools: [] }
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
    }
  })`

/** Every run of a coding CLI waits for it. */
export async function measure(): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const account = join(home, 'account')
  const list = async (command: string, args: string[]) => {
    const client = new Client({ name: 'bench', version: '1' })
    const env = { HOME: home, PATH: process.env.PATH!, TARVIO_USER_DATA_PATH: account }
    await client.connect(new StdioClientTransport({ command, args, env }))
    await client.listTools()
    await client.close()
  }
  try {
    const [measured, yardstickMeasured] = await timeInTurns(
      ROUNDS,
      () => list(TARVIO, ['--tarvio-connectors-mcp', '--tarvio-user-data', account]),
      () => list(process.execPath, ['-e', BARE_SERVER]),
    )
    return [
      {
        figure: 'a coding CLI gets the tools of the connected apps',
        measured: measured!,
        yardstick: 'from a bare Node process',
        yardstickMeasured: yardstickMeasured!,
      },
    ]
  } finally {
    rmSync(home, { recursive: true, force: true })
  }
}
