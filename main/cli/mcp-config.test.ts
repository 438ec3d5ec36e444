import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { CliMcpConfig, MAIN_CHAT_MCP_IDENTITY } from './mcp-config.ts'

const home = mkdtempSync(join(tmpdir(), 'mcp-config-'))
test.after(() => rmSync(home, { recursive: true }))
const config = new CliMcpConfig({
  app: { selfCommand: (flags) => ({ command: 'app', args: flags, env: { NOTE: 'a "quoted" \\ text' } }) },
  vaultEnabled: false,
  environment: { TARVIO_WORKER_URL: 'https://worker.example', HTTPS_PROXY: 'http://proxy:8080' },
  homeFolder: home,
})

test('Codex gets each server as settings, and none that is turned off', () => {
  const names = ['tarvio_vault', 'tarvio_cua']
  assert.deepEqual(config.buildCodexMcpArguments('/data', MAIN_CHAT_MCP_IDENTITY, names), [
    ...['-c', 'mcp_servers.tarvio_cua.command="app"'],
    ...['-c', 'mcp_servers.tarvio_cua.args=["--tarvio-cua-mcp","--tarvio-user-data","/data"]'],
    ...['-c', String.raw`mcp_servers.tarvio_cua.env.NOTE="a \"quoted\" \\ text"`],
    ...['-c', 'mcp_servers.tarvio_cua.env.TARVIO_USER_DATA_PATH="/data"'],
    ...['-c', 'mcp_servers.tarvio_cua.env.TARVIO_AGENT_ID="mcp-agent"'],
    ...['-c', 'mcp_servers.tarvio_cua.env.TARVIO_AGENT_NAME="MCP Agent"'],
    ...['-c', 'mcp_servers.tarvio_cua.tool_timeout_sec=1900'],
  ])
})

test('the server of the connected apps knows the cloud worker, and the way to it', () => {
  const settings = config.buildCodexMcpArguments('/data', MAIN_CHAT_MCP_IDENTITY, ['tarvio_connectors'])
  assert.ok(settings.includes('mcp_servers.tarvio_connectors.env.TARVIO_WORKER_URL="https://worker.example"'))
  assert.ok(settings.includes('mcp_servers.tarvio_connectors.env.HTTPS_PROXY="http://proxy:8080"'))
  assert.ok(settings.includes('mcp_servers.tarvio_connectors.tool_timeout_sec=330'))
})

test("Gemini's settings may hold comments, are checked, and damaged ones are left alone", () => {
  const path = join(home, '.gemini', 'settings.json')
  const check = () => config.verifyGeminiMcpConfig()
  assert.equal(check().error, 'settings.json not found')
  mkdirSync(join(home, '.gemini'))
  writeFileSync(path, '{ // mine\n  "mcpServers": { "tarvio_cua": { "command": "" }, "tarvio_vault": {} }\n}')
  assert.deepEqual(check().missing, ['tarvio_cua', 'tarvio_connectors'])
  config.writeGeminiMcpConfig('/data')
  assert.equal(check().ok, true)
  assert.match(readFileSync(path, 'utf8'), /^\{ \/\/ mine/)
  assert.match(readFileSync(path, 'utf8'), /"timeout": 1900000/, 'or a teammate would be asked twice')
  assert.doesNotMatch(readFileSync(path, 'utf8'), /tarvio_vault/, 'it is turned off')

  writeFileSync(path, '{\n  "mcpServers": \n}')
  assert.throws(() => config.writeGeminiMcpConfig('/data'), new RegExp(path))
  assert.match(check().error!, /^settings.json is not valid JSON: ValueExpected in line 3$/)
})
