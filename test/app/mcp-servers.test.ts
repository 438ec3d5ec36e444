import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startProtectedMcpServer } from '../../main/mcp/sign-in/auth-server-fixture.ts'
import type { SectionRecord } from '../../window-bridge/organisation.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'
/**
 * Fixed, so that the restarted server is found under the address the app has stored.
 */
const PORT = '3911'
const REFERENCE_SERVER = join(
  import.meta.dirname,
  '../../node_modules/@modelcontextprotocol/server-everything/dist/index.js',
)

/**
 * Gives back a function that kills the server and waits for its exit, so that the port is free for
 * the next start. It is good for one call per server: the exit event does not come twice.
 */
async function startReferenceServer() {
  const server = spawn(process.execPath, [REFERENCE_SERVER, 'streamableHttp'], { env: { PORT } })
  await once(server.stderr, 'data') // it listens
  return async () => {
    server.kill('SIGKILL')
    await once(server, 'exit')
  }
}

test('the chat uses the MCP servers that the user has added, also after a restart of theirs and of the app', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const signInServer = await startProtectedMcpServer()
  t.after(signInServer.stop)
  let stopReferenceServer = await startReferenceServer()
  // The arrow function reads the variable only at the end, and so stops the server that was
  // started last.
  t.after(() => stopReferenceServer())

  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  // Gets a line for each browser that the app opens. The script then fetches the address with
  // Node; after `-e` the first argument is `process.argv[1]`, as there is no script path.
  const opened = join(device.home, 'opened')
  // A browser in which the user is signed in already.
  programs.install('xdg-open', `echo x >> '${opened}'; exec '${process.execPath}' -e 'fetch(process.argv[1])' "$1"`)
  const environment = {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_OUTSIDE_BASE: outside.base,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
  }
  const firstRun = device.launch([], environment)
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  // The inner function runs in the page and cannot see the test's variables, so both values are
  // passed as its argument.
  const add = (name: string, url: string) =>
    page.evaluate(([name, url]) => tarvio.customMcpAdd({ name: name!, url: url! }), [name, url])
  const reference = await add('Reference', `http://127.0.0.1:${PORT}/mcp`)
  assert.ok(reference.ok && reference.toolNames.includes('echo'))
  assert.partialDeepStrictEqual(await add('Signed in', signInServer.url), { ok: true, toolNames: ['echo'] })
  // Nothing is expected to listen on port 1; the failure must come back as a value, not as an
  // exception.
  assert.partialDeepStrictEqual(await add('Away', 'http://127.0.0.1:1/mcp'), { ok: false })

  // Only the first colon is replaced: an id `a:b` makes `mcp_a_b_echo`.
  const echo = { name: `mcp_${reference.server.id.replace(':', '_')}_echo`, args: { message: 'hello' } }
  const ask = async (question: string) => {
    // First the model calls the tool, then it repeats the result. The question is part of the
    // reply, so the wait for `Second: Echo: hello` cannot be met by the reply to `First`.
    outside.on(MODEL, strict(chat([echo])), strict(answerWithToolResult))
    await page.getByRole('textbox').fill(question)
    await page.keyboard.press('Enter')
    await page.getByText(`${question}: Echo: hello`).waitFor()
  }
  await ask('First')
  // The new process knows nothing of the old one's connections, so the next question works only if
  // the app connects anew.
  await stopReferenceServer()
  stopReferenceServer = await startReferenceServer()
  await ask('Second')

  const tested = await page.evaluate((url) => tarvio.testMcpServer(url), `http://127.0.0.1:${PORT}/mcp`)
  assert.ok(tested.includes('echo'))
  outside.on(MODEL, readDocumentsOnce)
  await page.evaluate(async (url) => {
    const [section] = (await tarvio.getSections()) as SectionRecord[]
    const mcpServers = [{ name: 'Docs', url, enabled: true }]
    // The old powerups are spread first, so that the section keeps the others.
    await tarvio.updateSection(section!.id, { powerups: { ...section!.powerups, mcpServers } })
    await tarvio.spawnAgent({ name: 'Ann', role: 'Reads the documents' })
  }, `http://127.0.0.1:${PORT}/mcp`)
  // The argument sent is only `from the agent`; with `Echo: ` before it, the text is the tool's
  // result on its way back to the model.
  while (!outside.calls.some(({ body }) => /Echo: from the agent/.test(JSON.stringify(body))))
    await page.waitForTimeout(50)

  // Awaited, because the second run uses the same home folder and DevTools port.
  await firstRun.terminate()
  device.launch([], environment)
  const nextPage = await findWindow(t, '/')
  // Two servers, since the one that could not be reached must not have been kept. A tool count
  // above 0 shows that each was asked again.
  await nextPage.waitForFunction(async () => {
    const servers = await tarvio.customMcpList()
    return servers.length === 2 && servers.every(({ toolCount }) => toolCount > 0)
  })
  // A single line over both runs: the second did not send the user to the browser again.
  assert.equal(readFileSync(opened, 'utf8'), 'x\n')
})

/** Says what was asked, and what the tool has answered. */
const answerWithToolResult: Answer = (call, response) => {
  // The tool's result is the last message, so the question has to be searched for from the end by
  // its role.
  const { messages } = call.body as { messages: { role: string; content: string }[] }
  const question = messages.findLast(({ role }) => role === 'user')!.content
  const { content } = JSON.parse(messages.at(-1)!.content)
  return chat([`${question}: ${content[0].text}`])(call, response)
}

/** An agent asks the model for other things, too. */
const readDocumentsOnce: Answer = (call, response) => {
  const { messages, tools = [] } = call.body as {
    messages: { role: string }[]
    tools?: { function: { name: string } }[]
  }
  const name = 'mcp_docs_echo'
  // Without the look at the last message, the model would answer each result with another call and
  // the agent would never finish.
  const mayRead = tools.some((tool) => tool.function.name === name) && messages.at(-1)!.role !== 'tool'
  return chat(mayRead ? [{ name, args: { message: 'from the agent' } }] : ['Read.'])(call, response)
}
