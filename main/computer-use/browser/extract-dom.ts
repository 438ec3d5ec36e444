/**
 * Reads the page that a running Chrome shows. Its input is one JSON object, an `ExtractionSource`; its last line of output is the
 * `DomSnapshot`.
 */
import { text } from 'node:stream/consumers'
import { readChromeSession } from './chrome-session.ts'
import type { DomSnapshot, ExtractionSource } from './dom-extraction.ts'

const MAX_TEXT_LENGTH = 5_000
const MAX_ASKED_PAGES = 4
const ANSWER_TIMEOUT_MS = 2_000

let lastCall = 0

type ListedPage = { type: string; url: string; title: string; webSocketDebuggerUrl?: string }

const READ_PAGE = `({
  isVisible: document.visibilityState === 'visible',
  url: location.href,
  title: document.title,
  dom: (document.body?.innerText ?? '').slice(0, ${MAX_TEXT_LENGTH}),
})`
type PageReading = { isVisible: boolean; url: string; title: string; dom: string }

const source: ExtractionSource = JSON.parse(await text(process.stdin))
const snapshot = source.cdpUrl
  ? await readRunningChrome(new URL(source.cdpUrl).host)
  : source.chromeProfilePath && readOpenPage(source.chromeProfilePath)
if (!snapshot) process.exit(1)
process.stdout.write(`${JSON.stringify(snapshot)}\n`, () => process.exit(0))

async function readRunningChrome(host: string): Promise<DomSnapshot | null> {
  const response = await fetch(`http://${host}/json/list`, { signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS) })
  const targets = (await response.json()) as ListedPage[]
  const pages = targets.filter(({ type, url }) => type === 'page' && !url.startsWith('devtools://'))
  const tabs = pages.map(({ url, title }) => ({ url, title }))
  // The one that was used last comes first, but it may lie behind another tab by now.
  for (const page of pages.slice(0, MAX_ASKED_PAGES)) {
    const reading = await readPage(page).catch((error) => console.error(`${error}`))
    if (reading) return { ...reading, tabs }
  }
  const [first] = tabs
  return first ? { ...first, tabs } : null
}

/** A Chrome that answers no questions still tells its address. */
function readOpenPage(profilePath: string): DomSnapshot | null {
  const { active, tabs } = readChromeSession(profilePath) ?? {}
  return active && tabs ? { ...active, tabs } : null
}

/** null for one that the user doesn't see. */
async function readPage({ webSocketDebuggerUrl }: ListedPage): Promise<DomSnapshot | null> {
  if (!webSocketDebuggerUrl) throw new Error('another program examines it')
  const socket = new WebSocket(webSocketDebuggerUrl)
  try {
    await within(
      new Promise((resolve, reject) => {
        socket.onopen = resolve
        socket.onerror = reject
      }),
    )
    const { result } = await call<{ result: { value: PageReading } }>(socket, 'Runtime.evaluate', {
      expression: READ_PAGE,
      returnByValue: true,
    })
    const { isVisible, ...page } = result.value
    if (!isVisible) return null
    const picture = await call<{ data: string }>(socket, 'Page.captureScreenshot', { format: 'jpeg', quality: 60 })
      .then(({ data }) => `data:image/jpeg;base64,${data}`)
      .catch(() => null)
    return { ...page, screenshot: picture }
  } finally {
    socket.close()
  }
}

function call<Result>(socket: WebSocket, method: string, params: object): Promise<Result> {
  const id = ++lastCall
  const answer = new Promise<Result>((resolve, reject) => {
    socket.addEventListener('message', ({ data }) => {
      const message = JSON.parse(String(data))
      if (message.id === id) message.result ? resolve(message.result) : reject(new Error(message.error?.message))
    })
  })
  socket.send(JSON.stringify({ id, method, params }))
  return within(answer)
}

function within<Value>(work: Promise<Value>): Promise<Value> {
  const late = new Promise<never>((_, reject) => {
    setTimeout(() => reject(new Error('no answer')), ANSWER_TIMEOUT_MS).unref()
  })
  return Promise.race([work, late])
}
