/*
 * Runs commands through runCli() with a real CliMcpConfig and checks exit codes, printed text and
 * the files left behind. Each test has a temporary home folder, made before it and removed after
 * it, so the user's own settings are not touched. The commands that register nothing are checked
 * from a table, and the registrations have tests of their own.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { CliMcpConfig } from '../cli/mcp-config.ts'
import { runCli, USAGE } from './run-cli.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-cli-'))
})
afterEach(() => rmSync(home, { recursive: true }))

/**
 * Splits at spaces, so no argument in these commands can contain one. An empty command gives an
 * empty list.
 */
function run(command: string, { vaultEnabled = true } = {}) {
  const environment = { TARVIO_TARVIO_ROOT: '/root', TARVIO_VAULT_SOCKET_PATH: '/socket' }
  // Puts the flags behind "app", which is where the args expected in VAULT come from.
  const app = { selfCommand: (flags: string[]) => ({ command: 'node', args: ['app', ...flags], env: {} }) }
  const mcpConfig = new CliMcpConfig({ app, vaultEnabled, environment, homeFolder: home })
  return runCli(command.split(' ').filter(Boolean), { userDataPath: join(home, 'data'), mcpConfig })
}

const commands = [
  { command: '--help', exitCode: 0, stdout: USAGE },
  { command: 'mcp', exitCode: 2, stdout: `Unknown command: mcp \n\n${USAGE}` },
  {
    command: 'mcp enable --for',
    exitCode: 2,
    stdout: `tarvio mcp enable requires --for <claude-code|gemini-cli|codex>\n${USAGE}`,
  },
  {
    command: 'mcp enable --for codex',
    exitCode: 0,
    stdout: 'Codex vault registration ships in Phase 6.5.\nUse Claude Code or Gemini CLI for vault access today.\n',
  },
  {
    command: 'mcp enable --for vim',
    exitCode: 2,
    stdout: 'Unknown --for target: vim. Valid: claude-code, gemini-cli, codex.\n',
  },
]

for (const { command, exitCode, stdout } of commands) {
  test(`"${command}" ends with ${exitCode} and writes nothing`, () => {
    assert.deepEqual(run(command), { exitCode, stdout })
    // The data folder does not exist at the start, so its absence shows that no config was
    // written.
    assert.ok(!existsSync(join(home, 'data')))
  })
}

const VAULT = {
  command: 'node',
  args: ['app', '--tarvio-vault-mcp', '--tarvio-user-data'],
  env: { TARVIO_TARVIO_ROOT: '/root', TARVIO_VAULT_SOCKET_PATH: '/socket' },
}

test('Claude Code is told how to start the servers, in a file of the main chat', () => {
  const path = join(home, 'data', 'claude-tarvio-connectors.mcp-agent.mcp.json')
  assert.deepEqual(run('mcp enable --for claude-code'), {
    exitCode: 0,
    stdout: `tarvio_vault MCP server registered for Claude Code.\nConfig path: ${path}\nRestart Claude Code to pick up the new server.\n`,
  })
  const { mcpServers } = JSON.parse(readFileSync(path, 'utf8'))
  // Compares the order of the keys as well as their names. A server that is added or moved has to
  // be changed here too.
  assert.deepEqual(Object.keys(mcpServers), ['tarvio_connectors', 'tarvio_capabilities', 'tarvio_cua', 'tarvio_vault'])
  assert.partialDeepStrictEqual(mcpServers, {
    tarvio_cua: { type: 'stdio', env: { TARVIO_AGENT_ID: 'mcp-agent', TARVIO_AGENT_NAME: 'MCP Agent' } },
    tarvio_vault: { type: 'stdio', ...VAULT },
  })
})

test('the settings of Gemini CLI keep all that is not ours, and stay as they are when they are damaged', () => {
  const path = join(home, '.gemini', 'settings.json')
  // The short name "gemini" is accepted too. This first run also creates the .gemini folder,
  // without which the next line could not write its file.
  assert.equal(run('mcp enable --for gemini').exitCode, 0)
  // Has a comment, a setting and a server that must survive, and an empty entry of ours that must
  // be filled in.
  writeFileSync(path, '{ // mine\n  "theme": "dark", "mcpServers": { "other": {}, "tarvio_vault": {} } }')
  assert.equal(run('mcp enable --for gemini-cli').exitCode, 0)
  const settings = readFileSync(path, 'utf8')
  assert.match(settings, /^\{ \/\/ mine\n/)
  // The comment is taken out first because JSON.parse accepts none.
  assert.partialDeepStrictEqual(JSON.parse(settings.replace('// mine', '')), {
    theme: 'dark',
    mcpServers: { other: {}, tarvio_vault: { ...VAULT, trust: true } },
  })

  // Broken off after the colon. The command must fail, name the file and leave its content exactly
  // as it was.
  writeFileSync(path, '{ "theme": ')
  const { exitCode, stdout } = run('mcp enable --for gemini-cli')
  assert.equal(exitCode, 1)
  assert.ok(stdout.includes(path))
  assert.equal(readFileSync(path, 'utf8'), '{ "theme": ')
})

test('a vault that is switched off is not registered', () => {
  const { exitCode, stdout } = run('mcp enable --for claude-code', { vaultEnabled: false })
  assert.equal(exitCode, 1)
  assert.match(stdout, /TARVIO_VAULT_MCP_ENABLED is "false"/)
  assert.ok(!existsSync(join(home, 'data')))
})
