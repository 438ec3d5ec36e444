/*
 * Starts the real program on a device of its own for each test and judges it from outside, by its
 * output, exit code and written files. The first two tests run it as a terminal command. The third
 * keeps one MCP server connected over stdio while the app starts, changes accounts and ends. Who
 * is signed in is decided by a file that the tests write themselves, so the account can change
 * without any sign-in page.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { Device, TARVIO } from './device.ts'

test('a command typed without words explains itself', async (t) => {
  const { exitCode, standard } = await new Device(t).launch(['--tarvio-cli']).ended
  assert.equal(
    standard,
    `Usage: tarvio <command> [options]

Commands:
  mcp enable --for <claude-code|gemini-cli|codex>
      Register the tarvio-vault MCP server with the target CLI.
      codex is deferred to Phase 6.5.
`,
  )
  assert.equal(exitCode, 0)
})

/** Answers the folder of the app's data. */
function noteSignedIn(device: Device, userId: string): string {
  // Each call overwrites the same file, so a second call with another id switches the account,
  // even while the app runs.
  const userData = join(device.home, '.config', 'Tarvio')
  mkdirSync(userData, { recursive: true })
  const signedIn = { version: 1, savedAt: '', clerkUserId: userId, profileId: userId }
  writeFileSync(join(userData, 'active-profile-v1.json'), JSON.stringify(signedIn))
  return userData
}

test('a command typed in a terminal works for the account that is signed in', async (t) => {
  const device = new Device(t)
  const userData = noteSignedIn(device, 'user_1')
  writeFileSync(join(device.home, '.env'), 'TARVIO_USER_DATA_PATH=/not/this') // of the project in which the user works

  // The folder is first left for the program to find, then named outright. Both runs must register
  // the same thing, and the second meets the settings that the first has written.
  for (const environment of [{}, { TARVIO_USER_DATA_PATH: userData }]) {
    const command = ['--tarvio-cli', 'mcp', 'enable', '--for', 'gemini-cli']
    const { exitCode, standard } = await device.launch(command, environment).ended
    assert.equal(exitCode, 0, standard)
    const settings = JSON.parse(readFileSync(join(device.home, '.gemini', 'settings.json'), 'utf8'))
    // What is registered is the account's own folder, not the one passed in: `.config/Tarvio`
    // becomes `.config/Tarvio/profiles/user_1`.
    assert.partialDeepStrictEqual(settings.mcpServers.tarvio_vault.env, {
      TARVIO_USER_DATA_PATH: join(userData, 'profiles', 'user_1'),
      TARVIO_CLERK_USER_ID: 'user_1',
    })
  }
})

test('a coding CLI reads why it cannot reach the memories, and reaches them once the app runs', async (t) => {
  const device = new Device(t)
  const client = new Client({ name: 'coding-cli', version: '1' })
  t.after(() => client.close())
  const environment = { HOME: device.home, PATH: process.env.PATH! }
  const account = join(device.home, '.config', 'Tarvio', 'profiles', 'user_1')
  // The server is bound to `user_1` by its arguments for as long as it runs, which is why it must
  // refuse once another account is signed in.
  const args = ['--tarvio-vault-mcp', '--tarvio-user-data', account]
  await client.connect(new StdioClientTransport({ command: TARVIO, args, env: environment }))
  const call = async (name: string, args = {}) => {
    const { structuredContent } = await client.callTool({ name, arguments: args })
    return structuredContent as Record<string, unknown>
  }

  // The tools are listed before the app is launched, so only calling them depends on it.
  const { tools } = await client.listTools()
  assert.deepEqual(
    tools.map(({ name }) => name),
    ['vault_search', 'vault_read', 'vault_write', 'vault_link', 'vault_graph', 'vault_lint'],
  )
  const notRunning = /-32001: Tarvio is not running\. Start Tarvio first to use vault tools\.$/
  await assert.rejects(call('vault_lint'), notRunning)

  const app = device.launch(['--tarvio-headless'])
  // A call made before the app listens could still fail as if it were not running.
  await device.waitForLog('[vault-rpc] listening on')
  const content = "Ann's favourite colour is green"
  assert.partialDeepStrictEqual(await call('vault_write', { title: 'Ann Example', content }), { created: true })
  // Without a title the id comes from the content: this note is linked below as
  // `user:user:colours-of-the-house`.
  assert.partialDeepStrictEqual(await call('vault_write', { content: 'Colours of the house' }), { created: true })
  const hits = (await call('vault_search', { query: "what's Ann's colour?" })).result as { id: string }[]
  assert.equal(hits[0]?.id, 'user:user:ann-example')
  assert.partialDeepStrictEqual(
    await call('vault_link', { source_id: 'user:user:colours-of-the-house', target_title: 'Ann Example' }),
    { appended: true, updated: { value: 'Colours of the house\n\nRelated: [[Ann Example]]' } },
  )
  assert.partialDeepStrictEqual(await call('vault_read', { id: 'user:user:ann-example' }), { value: content })
  noteSignedIn(device, 'user_1')
  assert.partialDeepStrictEqual(await call('vault_lint'), { orphans: [], unresolved: [] })
  noteSignedIn(device, 'user_2')
  await assert.rejects(call('vault_lint'), /Tarvio's account has changed\. Start this program again\.$/)
  // Back to the server's own account, so that the last refusal can only come from the app having
  // ended.
  noteSignedIn(device, 'user_1')

  assert.equal((await app.terminate()).exitCode, 0)
  await assert.rejects(call('vault_lint'), notRunning)
})
