/*
 * Runs the bridge on real parts: a server on a local port, a temporary home folder, and a
 * WebSocket client that plays the extension. `startBridge` sets this up, and its helpers wait for
 * the config file, because the port is known only once the server listens. The remaining tests
 * feed the native host through in-memory streams, install the launcher and manifests, and check
 * colours, labels and the list of files to update.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { getBridgeConfigPath, readBridgeConfig, writeBridgeConfig } from './bridge-config.ts'
import { ChromeExtensionBridge } from './chrome-extension-bridge.ts'
import { BrowserExtensionFiles } from './extension-files.ts'
import { runChromeNativeHost } from './native-host.ts'
import { NativeMessageReader, writeChromeMessage } from './native-messages.ts'
import { normalizeWorkspace, resolveWorkspaceColor } from './workspaces.ts'

/**
 * Each caller gets a folder of its own, which is removed when its test ends.
 */
function createHome(t: TestContext): string {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-extension-'))
  t.after(() => rmSync(home, { recursive: true }))
  return home
}

async function startBridge(t: TestContext) {
  const homeFolder = createHome(t)
  const bridge = new ChromeExtensionBridge({
    homeFolder,
    platform: 'linux',
    system: { openAddress: async () => {} },
    localMethods: () => ({ listNames: () => ['local'], invokeLocalMethod: async (_name, params) => ({ own: params }) }),
    now: Date.now,
    log: () => {},
  })
  t.after(() => bridge.stop())
  // Asks every 10 ms until the bridge has written its port and token. It has no limit of its own,
  // so a bridge that never writes them hangs the test.
  const config = async () => {
    for (;;) {
      const found = readBridgeConfig(homeFolder, () => {})
      if (found) return found
      await wait(10)
    }
  }
  /** An extension that answers each command with what `answer` makes of it; without an answer it hangs. */
  const connect = async (answer: (method: string, params: object) => object | undefined) => {
    const { port, token } = await config()
    const socket = new WebSocket(`ws://127.0.0.1:${port}/?token=${token}`)
    socket.on('error', () => {})
    socket.on('message', (data) => {
      const { commandId, method, params } = JSON.parse(String(data))
      const reply = answer(method, params)
      // `reply` is spread last, so an answer with `ok: false` overrides the `ok: true` before it.
      if (reply) socket.send(JSON.stringify({ type: 'result', commandId, ok: true, ...reply }))
    })
    await new Promise((resolve) => socket.once('open', resolve))
    socket.send(JSON.stringify({ type: 'hello', capabilities: ['a', 1] }))
    // An open socket is not enough: commands are refused until the hello has been taken in.
    while (!bridge.getStatus().connected) await wait(5)
    return socket
  }
  bridge.start()
  return { bridge, config, connect, homeFolder }
}

test('only who knows the token gets anything', async (t) => {
  const { config, homeFolder } = await startBridge(t)
  const { port, token } = await config()
  // The file holds the token, so only its owner may read or write it.
  assert.equal(statSync(getBridgeConfigPath(homeFolder)).mode & 0o777, 0o600)
  const ask = async (path: string, authorization: string, body?: string) => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { authorization },
      body,
    })
    return [answer.status, await answer.json()]
  }
  assert.deepEqual(await ask('/health', ''), [200, { ok: true, connected: false }])
  for (const [path, given] of [
    ['/status', ''],
    ['/health?a=1', 'Bearer wrong'],
  ] as const) {
    assert.deepEqual(await ask(path, given), [401, { ok: false, error: 'Unauthorized' }])
  }
  // The lower-case scheme and the extra spaces check that the prefix is removed loosely.
  const command = (body: string) => ask('/api/command', `bearer   ${token}`, body)
  // `local` is among the local methods, so it is answered though no extension is connected.
  assert.deepEqual(await command('{"method":"local","params":{"a":1}}'), [200, { ok: true, result: { own: { a: 1 } } }])
  assert.deepEqual(await command('{"method":""}'), [400, { ok: false, error: 'Missing method' }])
  // `x` is no local method, so it needs the extension and fails without one.
  assert.deepEqual(await command('{"method":"x"}'), [500, { ok: false, error: 'Chrome extension is not connected' }])
  const stranger = new WebSocket(`ws://127.0.0.1:${port}/?token=`)
  // The `ws` client reports a refused upgrade as an `error` whose message holds the status.
  const refusal = await new Promise<Error>((resolve) => stranger.once('error', resolve))
  assert.match(refusal.message, /401/)
})

test('commands reach the extension, and fail with it; a restart does not wait for one that hangs', async (t) => {
  const { bridge, connect, homeFolder } = await startBridge(t)
  const asked: unknown[] = []
  await connect((method, params) => {
    if (method === 'list_all_tabs') return { result: { tabs: [] } }
    if (method === 'hang') return undefined
    if (method === 'read_tab') return { ok: false, error: 'No tab 7' }
    // Only commands that none of the lines above has answered get here, so `asked` ends up with
    // `open_tab` alone.
    asked.push([method, params])
    return { result: { workspaceKey: 'tab:1', tabs: [{ title: 'Roses', url: 'https://a.example/' }] } }
  })
  const owner = { ownerKind: 'tab', ownerId: '1', label: 'Tarvio', color: 'grey' }
  await bridge.openTab(owner, 'https://a.example/')
  assert.deepEqual(asked, [
    ['open_tab', { workspace: normalizeWorkspace(owner), url: 'https://a.example/', active: false }],
  ])
  const info = { active: true, tabCount: 1, currentTitle: 'Roses', currentUrl: 'https://a.example/' }
  assert.deepEqual(bridge.getCachedWorkspaceInfo(owner), info)
  assert.deepEqual(await bridge.readTab(7), { error: 'No tab 7', code: 'TAB_NOT_FOUND' })

  // The expectation is set up before the restart, so that the rejection has a handler when it
  // comes. The command gets no answer, and the default timeout is far off, so it is the lost
  // connection that fails it.
  const lost = assert.rejects(bridge.sendCommand('hang'), /disconnected/)
  // False, because the client played here does not connect again within the given wait.
  assert.equal(await bridge.restart(50), false)
  await lost
  assert.equal(bridge.getCachedWorkspaceInfo(owner), null)
  // This second extension never answers, so the commands below end by their 10 ms timeout.
  await connect(() => undefined)
  // The `$` shows that reading gets no word of doubt, whereas a click, which may have happened,
  // does.
  await assert.rejects(bridge.sendCommand('read_page', {}, 10), /timed out: read_page$/)
  await assert.rejects(bridge.sendCommand('click', {}, 10), /timed out: click\. It may have been done/)
  // A command that timed out leaves the connection standing.
  assert.equal(await bridge.waitForConnection(0), true)
  bridge.stop()
  assert.equal(existsSync(getBridgeConfigPath(homeFolder)), false)
})

/**
 * The hex rows are judged by hue: `#ff3300` lies at 12 degrees and still counts as orange,
 * `#ff0080` at about 330 as pink. `#808080` has no hue and comes out red. The word `gray` is the
 * one row with a seed.
 */
const colours: [color: string, seed: string, group: string][] = [
  ['Blue ', '', 'blue'],
  ['#ff0000', '', 'red'],
  ['#0f0', '', 'green'],
  ['ff8800', '', 'orange'],
  ['#ff3300', '', 'orange'],
  ['#ff00ff', '', 'purple'],
  ['#ff0080', '', 'pink'],
  ['rgb(0, 0, 255)', '', 'blue'],
  ['#808080', '', 'red'],
  ['gray', 'abc', 'blue'],
]
test('groups of tabs get the nearest colour, and a short name', () => {
  for (const [color, seed, group] of colours) assert.equal(resolveWorkspaceColor(color, seed), group, color)
  const owner = { ownerKind: 'agent', ownerId: '1' }
  // A blank label gives the default name, even though there is an owner name.
  assert.equal(normalizeWorkspace({ ...owner, label: ' ', ownerName: 'Ada' }).label, 'Tarvio')
  // Without a label the owner's name serves: the line break and tab become one space, and the text
  // is cut to 20 characters.
  assert.equal(
    normalizeWorkspace({ ...owner, ownerName: 'Ada\n\tLovelace the first one' }).label,
    'Ada Lovelace the fir',
  )
})

test('the host tells a browser where the app listens now', { timeout: 20_000 }, async (t) => {
  const homeFolder = createHome(t)
  const [input, output] = [new PassThrough(), new PassThrough()]
  const tell = (port: number, pid = process.pid) =>
    writeBridgeConfig(homeFolder, { port, token: 'é', pid, updatedAt: 1 })
  // 4194305 is above the highest process id Linux gives out, so no running process has it. The
  // host must pass over this config, and its first answer is port 2.
  tell(1, 2 ** 22 + 1) // of an app that was killed
  const host = runChromeNativeHost({ homeFolder, input, output, log: () => {} })
  const answers = new NativeMessageReader(output, assert.fail)
  tell(2)
  assert.deepEqual(await answers.read(), { type: 'bridge_config', port: 2, token: 'é' })
  tell(3)
  // A message one byte long, holding just `{`. The host has to answer it with an error and go on
  // reading.
  input.write(Buffer.from([1, 0, 0, 0, 0x7b]))
  const question = new PassThrough()
  writeChromeMessage(question, { type: 'get_config', note: 'ü' })
  // Byte by byte, so that the length and the two bytes of `ü` arrive in pieces and the reader has
  // to join them.
  for (const byte of question.read()) input.write(Buffer.from([byte]))
  assert.match(JSON.stringify(await answers.read()), /Invalid JSON/)
  // Port 3 and not 2: the config is read afresh for the question.
  assert.deepEqual(await answers.read(), { type: 'bridge_config', port: 3, token: 'é' })
  input.end()
  // The end of the input has to end the host, or this waits until the test's time limit.
  await host
})

test('browsers may start the app for its own extension alone, whatever its path', async (t) => {
  const homeFolder = createHome(t)
  const files = new BrowserExtensionFiles({
    app: {
      resourcesFolder: join(import.meta.dirname, '../../../resources'),
      userDataFolder: join(homeFolder, 'data'),
      // The path holds a space and the characters that keep a meaning inside double quotes in a
      // shell.
      selfCommand: (flags) => ({ command: '/a "$(b)`/app', args: flags, env: {} }),
    },
    homeFolder,
    platform: 'linux',
    log: assert.fail,
  })
  files.installNativeHostManifests()
  const { bundlePath, extensionId } = files.getExtensionBundleInfo()
  assert.match(extensionId, /^[a-p]{32}$/)
  assert(existsSync(join(bundlePath, 'background.js')))
  const manifest = join(homeFolder, '.config/chromium/NativeMessagingHosts/com.tarvio.browser.json')
  const { path, allowed_origins } = JSON.parse(readFileSync(manifest, 'utf8'))
  assert.deepEqual(allowed_origins, [`chrome-extension://${extensionId}/`])
  // Each of those characters has one backslash in the file, doubled here by the string literal.
  // With an empty `env` there are no settings before the command.
  assert.equal(readFileSync(path, 'utf8'), '#!/bin/sh\nexec "/a \\"\\$(b)\\`/app" "--chrome-native-host"\n')
  assert.equal(statSync(path).mode & 0o777, 0o755)
  // A broken manifest from before must be replaced, not kept because it exists.
  writeFileSync(manifest, '{')
  files.installNativeHostManifests()
  assert.doesNotThrow(() => JSON.parse(readFileSync(manifest, 'utf8')))
})

test('the extension looks at each of its files for an update', () => {
  const folder = join(import.meta.dirname, '../../../resources/chrome-extension/tarvio-browser')
  const [list] = readFileSync(join(folder, 'updates.js'), 'utf8').split(']')
  // The pattern is greedy within a line, so `updates.js` must keep one name on each line. Two on a
  // line would be read as one.
  const looked = Array.from(list!.matchAll(/'(.+)'/g), ([, name]) => name)
  // Both ways: a file missing from the list fails, and so does a listed name that is not in the
  // folder.
  assert.deepEqual(looked.sort(), readdirSync(folder).sort())
})
