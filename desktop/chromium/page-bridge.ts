import { randomUUID } from 'node:crypto'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { DevTools } from '../desktop-shell.ts'
import { type BytesPart, createBridgeValues, isBytesPart, type TextPart, type WrittenValue } from './bridge-values.ts'
import { isHeadless } from './headless.ts'
import type { EditCommand, FromPage, PageSetup, ToPage } from './in-page/page-setup.ts'
import { cutIntoPieces, joinPieces } from './text-pieces.ts'

const HOST_WORLD = 'tarvio-host'

export interface PageCallsToApp {
  request(channel: string, args: unknown[]): unknown
  message(channel: string, args: unknown[]): void
  /** What scripts in the host's world of the page hand to `tellHost(subject, value)`, and "file-given" with its path. */
  told(subject: string, value: unknown): void
}
type Options = {
  page: DevTools
  /** The target's id, which is also that of its main frame. */
  frameId: string
  script: string
  origin: string
  role: PageSetup['role']
  calls: PageCallsToApp
}

type PostedText = Omit<WrittenValue, 'bytesParts'>

/** The app's end of the bridge to one window. The other is the page script. */
export class PageBridge {
  readonly #options: Options
  readonly #key = randomUUID()
  readonly #values = createBridgeValues(this.#key, {
    encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
    decode: (text) => Buffer.from(text, 'base64'),
    join: (parts) => Buffer.concat(parts),
    cutsLongTexts: true,
  })
  /** The host's world in the document that is there now; null while there is none. */
  #world: number | null = null
  #outbox: PostedText[] = []
  #joinCall = joinPieces()

  constructor(options: Options) {
    this.#options = options
  }

  get connected(): boolean {
    return this.#world !== null
  }

  /** As `Page.addScriptToEvaluateOnNewDocument` takes it. */
  get hostScript() {
    return { worldName: HOST_WORLD, source: this.#inWorld('host') }
  }

  /** To be called before the page is loaded. */
  async install() {
    const { page, frameId, origin } = this.#options
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const isOwnPage = context.origin === origin && context.auxData.frameId === frameId
      if (isOwnPage && context.name === HOST_WORLD) this.#enter(context.id)
    })
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.#world) this.#enter(null)
    })
    page.on('Runtime.executionContextsCleared', () => this.#enter(null))
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (executionContextId !== this.#world) return
      if (name === 'callApp') this.#takeCall(payload, executionContextId)
      if (name === 'callHost') {
        const { subject, value } = JSON.parse(payload)
        if (subject === 'edit') edit(page, value)
        else this.#options.calls.told(subject, value)
      }
    })

    await Promise.all([
      page.send('Runtime.enable'),
      // For a stack trace the browser reads the whole script again, and React makes an error while it is being loaded.
      page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      page.send('Runtime.addBinding', { name: 'callApp', executionContextName: HOST_WORLD }),
      page.send('Runtime.addBinding', { name: 'callHost', executionContextName: HOST_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', this.hostScript),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#inWorld('page') }),
    ])
  }

  #inWorld(world: PageSetup['world']) {
    const { script, origin, role } = this.#options
    const { platform } = process
    const setup: PageSetup = { world, origin, role, key: this.#key, platform, framed: !isHeadless() }
    return `{ const pageSetup = ${JSON.stringify(setup)}; ${script}\n}`
  }

  /** Lost when no page is there to receive it. */
  push(channel: string, args: unknown[]) {
    if (this.#world === null) return
    try {
      this.#post({ channel, args })
    } catch (error) {
      console.error(`[window] '${channel}' cannot cross to the page: ${errorMessage(error)}`)
    }
  }

  /** Runs a script in the host's world of the page. */
  async evaluate(expression: string): Promise<unknown> {
    if (this.#world === null) throw new Error('The page is not loaded')
    const { result, exceptionDetails } = await this.#options.page.send('Runtime.evaluate', {
      contextId: this.#world,
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (!exceptionDetails) return result.value
    const { value, description } = exceptionDetails.exception
    throw new Error(String(value ?? description).split('\n    at ')[0])
  }

  /** What was meant for the document before is lost: late answers too, since the new page counts its requests anew. */
  #enter(world: number | null) {
    this.#world = world
    this.#outbox = []
    this.#joinCall = joinPieces()
    this.#values.forgetParts()
  }

  #takeCall(piece: string, world: number) {
    const text = this.#joinCall(piece)
    if (text === null) return
    const call = this.#readCall(text)
    const { calls } = this.#options
    if (!call) console.error('[window] a page sent what is no call')
    else if ('buffer' in call) this.#values.takePart(call)
    else if ('file' in call) this.#answer(world, call.request, () => this.#findPath(world, call.file))
    else if ('request' in call) this.#answer(world, call.request, () => calls.request(call.channel, call.args))
    else calls.message(call.channel, call.args)
  }

  /** null for what no page of the app writes, such as records that are too deep to be read. */
  #readCall(text: string): FromPage | null {
    try {
      const call = this.#values.read(text)
      return isCall(call) ? call : null
    } catch {
      return null
    }
  }

  async #answer(world: number, request: number, findAnswer: () => unknown) {
    try {
      const value = await findAnswer()
      if (world === this.#world) this.#post({ request, value })
    } catch (error) {
      if (world === this.#world) this.#post({ request, error: errorMessage(error) })
    }
  }

  async #findPath(world: number, number: number): Promise<string> {
    const { page } = this.#options
    const { result } = await page.send('Runtime.callFunctionOn', {
      executionContextId: world,
      functionDeclaration: 'function (number) { return takeFile(number) }',
      arguments: [{ value: number }],
    })
    const { path } = await page.send('DOM.getFileInfo', { objectId: result.objectId })
    page.send('Runtime.releaseObject', { objectId: result.objectId })
    if (path) this.#options.calls.told('file-given', path)
    return path
  }

  /** Written at once, because the caller may change the value, but sent together with all that this turn brings. */
  #post(item: ToPage) {
    const { bytesParts, ...written } = this.#values.write(item)
    if (bytesParts) this.#handParts(bytesParts).then((isThere) => isThere && this.#postText(written))
    else this.#postText(written)
  }

  #postText(written: PostedText) {
    const outbox = this.#outbox
    if (outbox.length === 0) setImmediate(() => this.#send(outbox))
    outbox.push(written)
  }

  /** All arrives in the order in which it was posted: what follows a long text waits for it. */
  async #send(outbox: PostedText[]) {
    while (outbox.length > 0 && outbox === this.#outbox) {
      const [first] = outbox
      if (first?.textParts) {
        await this.#handParts(first.textParts)
        first.textParts = null
        continue
      }
      const firstLong = outbox.findIndex(({ textParts }) => textParts)
      const items = outbox.splice(0, firstLong === -1 ? outbox.length : firstLong)
      this.#hand(`[${items.map(({ text }) => text).join(',')}]`)
    }
  }

  /** The page takes each part before it gets the next, so that it can do its other work between them. False when it has gone. */
  async #handParts(parts: Iterable<BytesPart | TextPart>): Promise<boolean> {
    const world = this.#world
    for (const part of parts) {
      await this.#hand(`[${JSON.stringify(part)}]`).catch(() => {}) // the page has gone
      if (world !== this.#world) return false
    }
    return true
  }

  /** Settles when the page has taken the text. */
  #hand(text: string): Promise<unknown> {
    const sent = cutIntoPieces(text).map((piece) => {
      // Several times quicker than an argument of a function, which Chromium compiles as a script of its own.
      const expression = `receiveFromApp(${JSON.stringify(piece)})`
      return this.#options.page.send('Runtime.evaluate', { contextId: this.#world, expression })
    })
    return sent.at(-1)!
  }
}

/** As if the user had pressed its keys: no script may read the clipboard in such a way that a field takes all it holds. */
function edit(page: DevTools, command: EditCommand) {
  page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(() => {}) // the window has gone
}

function isCall(call: unknown): call is FromPage {
  if (isBytesPart(call)) return true
  if (!isRecord(call) || ('request' in call && !isNumber(call['request']))) return false
  return 'file' in call
    ? 'request' in call && isNumber(call['file'])
    : isText(call['channel']) && Array.isArray(call['args'])
}
