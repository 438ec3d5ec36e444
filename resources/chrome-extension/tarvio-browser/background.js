/** Keeps the way to the app open, and answers what it asks. */
import { COMMANDS } from './commands.js'
import { followUpdate } from './updates.js'

const HOST = 'com.tarvio.browser'
const ASK_AGAIN_MS = 3_000

/** Tells where the app listens; while it is open, the browser keeps this worker alive. */
let host = null
let socket = null

function findHost() {
  if (host) return
  host = chrome.runtime.connectNative(HOST)
  host.onMessage.addListener(({ port, token }) => port && token && connect(port, token))
  host.onDisconnect.addListener(() => {
    void chrome.runtime.lastError // reading it keeps it out of the list of errors: the app may just not be installed
    host = null
  })
}

const hasSocket = () => socket && socket.readyState <= WebSocket.OPEN

/** By another browser or profile of the user: the two would take the app from each other for ever. */
async function isServed(port) {
  const health = await fetch(`http://127.0.0.1:${port}/health`).catch(() => null)
  return health && (await health.json()).connected
}

async function connect(port, token) {
  if ((await isServed(port)) || hasSocket()) return
  const opened = new WebSocket(`ws://127.0.0.1:${port}/?token=${encodeURIComponent(token)}`)
  socket = opened
  const send = (message) => opened.readyState === WebSocket.OPEN && opened.send(JSON.stringify(message))
  opened.onopen = () => {
    void followUpdate()
    send({
      type: 'hello',
      browserName: browserName(),
      extensionVersion: chrome.runtime.getManifest().version,
      extensionId: chrome.runtime.id,
      capabilities: Object.keys(COMMANDS),
    })
  }
  opened.onmessage = async ({ data }) => {
    const { type, commandId, method, params } = JSON.parse(data)
    if (type !== 'command') return
    try {
      if (!Object.hasOwn(COMMANDS, method)) throw new Error(`Unknown command: ${method}`)
      send({ type: 'result', commandId, ok: true, result: (await COMMANDS[method](params ?? {})) ?? null })
    } catch (error) {
      send({ type: 'result', commandId, ok: false, error: error?.message || String(error) })
    }
  }
}

function browserName() {
  const brands = navigator.userAgentData?.brands.map(({ brand }) => brand) ?? []
  const own = brands.find((brand) => brand !== 'Chromium' && !/not.*brand/i.test(brand))
  return own?.replace('Google ', '') ?? brands.find((brand) => brand === 'Chromium') ?? 'Chrome'
}

function lookForApp() {
  findHost()
  if (!hasSocket()) host?.postMessage({ type: 'get_config' })
}

// Any of these starts the worker again after the browser has ended it.
for (const event of [
  chrome.runtime.onStartup,
  chrome.runtime.onInstalled,
  chrome.tabs.onActivated,
  chrome.tabs.onUpdated,
]) {
  event.addListener(lookForApp)
}
setInterval(lookForApp, ASK_AGAIN_MS)
findHost()
