/** Reads the page that the user's own Chrome shows, where that Chrome lets other programs ask it. */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { AppHost } from '../../../desktop/desktop-shell.ts'
import { isRecord, isText, listOf, orAbsent, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import type { Log } from '../../app/log.ts'
import { parseJson } from '../../parse-json.ts'
import type { PageTab } from '../observation/observation.ts'

const DEVTOOLS_PORTS = [9_222, 9_242]
const PROBE_TIMEOUT_MS = 1_500
const EXTRACTION_TIMEOUT_MS = 30_000
const MAX_LOGGED_LENGTH = 200
const PROFILE_FOLDERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['Library/Application Support/Google/Chrome'],
  linux: ['.config/google-chrome', '.config/chromium'],
}

const optionalText = orAbsent(orNull(isText))
const isSnapshot = recordOf<DomSnapshot>({
  url: optionalText,
  title: optionalText,
  dom: optionalText,
  screenshot: optionalText,
  tabs: orAbsent(orNull(listOf(recordOf<PageTab>({ url: isText, title: isText })))),
})

/** `screenshot` is a data URL. */
export type DomSnapshot = {
  url?: string | null
  title?: string | null
  dom?: string | null
  screenshot?: string | null
  tabs?: PageTab[] | null
}
export type ExtractBrowserDom = () => Promise<DomSnapshot | null>
/** What the script is told on its input. */
export type ExtractionSource = { cdpUrl: string | null; chromeProfilePath: string | null }

type Dependencies = {
  app: Pick<AppHost, 'scriptCommand'>
  homeFolder: string
  platform: NodeJS.Platform
  log: Log
}

export class DomExtraction {
  readonly #dependencies: Dependencies
  readonly #ports: number[]

  constructor(dependencies: Dependencies, ports = DEVTOOLS_PORTS) {
    this.#dependencies = dependencies
    this.#ports = ports
  }

  /** null where there is nothing to be read. */
  readonly extractBrowserDom: ExtractBrowserDom = async () => {
    const cdpUrl = await this.findDevToolsEndpoint()
    const chromeProfilePath = cdpUrl ? null : this.findChromeProfile()
    if (!cdpUrl && !chromeProfilePath) return this.#fail('no browser connection available')
    this.#log('extracting DOM...')
    return this.#runScript({ cdpUrl, chromeProfilePath })
  }

  async findDevToolsEndpoint(): Promise<string | null> {
    for (const port of this.#ports) {
      const address = await this.probeDevToolsPort(port)
      if (address) return address
    }
    return null
  }

  /** Never an address on another computer: whatever program listens there could name one. */
  async probeDevToolsPort(port: number): Promise<string | null> {
    try {
      const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS)
      const response = await fetch(`http://127.0.0.1:${port}/json/version`, { signal, redirect: 'error' })
      const version: unknown = await response.json()
      const named = isRecord(version) ? version['webSocketDebuggerUrl'] : undefined
      const isLocal = isText(named) && ['127.0.0.1', 'localhost'].includes(URL.parse(named)?.hostname ?? '')
      return isLocal ? named : `ws://127.0.0.1:${port}`
    } catch {
      return null
    }
  }

  findChromeProfile(): string | null {
    const { homeFolder, platform } = this.#dependencies
    const folders = (PROFILE_FOLDERS[platform] ?? []).map((folder) => join(homeFolder, folder))
    return folders.find((folder) => existsSync(join(folder, 'Default'))) ?? null
  }

  async #runScript(source: ExtractionSource): Promise<DomSnapshot | null> {
    const { command, args, env } = this.#dependencies.app.scriptCommand(join(import.meta.dirname, 'extract-dom.ts'), [])
    const child = spawn(command, args, { env: { ...process.env, ...env } })
    const timer = setTimeout(() => {
      this.#log('DOM extraction timed out')
      child.kill()
    }, EXTRACTION_TIMEOUT_MS)
    const ended = new Promise<number | null>((resolve) => {
      child.once('error', () => resolve(null))
      child.once('close', resolve)
    })
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      if (chunk.trim()) this.#log(`script: ${chunk.trim().slice(0, MAX_LOGGED_LENGTH)}`)
    })
    child.stdin.on('error', () => {}) // it has ended already
    child.stdin.end(JSON.stringify(source))
    const [output, code] = await Promise.all([text(child.stdout).catch(() => ''), ended])
    clearTimeout(timer)
    const snapshot = parseJson(output.trim().split('\n').at(-1)!)
    return code === 0 && isSnapshot(snapshot) ? snapshot : null
  }

  #fail(message: string): null {
    this.#log(message)
    return null
  }

  #log(message: string): void {
    this.#dependencies.log('[dom-extractor]', message)
  }
}
