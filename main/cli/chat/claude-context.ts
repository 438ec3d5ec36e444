/** What stands before each message to Claude Code: how the user's desktop looks at this moment. */
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { wordsOfUser } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import type { DesktopApps, DesktopScreen } from '../../computer-use/desktop/desktop.ts'
import type { AccessibilityReader } from '../../computer-use/desktop/elements.ts'
import type { AppPatternMemory } from '../../computer-use/patterns/app-pattern-memory.ts'
import { markCut } from '../../cut-text.ts'

const PATTERNS_TOLD = 20
const READER_TIMEOUT_MS = 3_000
const MIN_SNAPSHOT_LENGTH = 10
const MAX_SNAPSHOT_LENGTH = 4_000
const RUNNING_APPS_TIMEOUT_MS = 2_000
const FRONT_APP_TIMEOUT_MS = 1_000

const ASKS_FOR_SCREEN =
  /\b(?:screen|screenshot|monitor|display)\b|\bwhat\b.{0,20}on (?:my|the) screen|look at (?:my|the) screen/i
const HOLDS_PICTURE = /\[Attached image:|<screenshot>/i

type Dependencies = {
  elementReader: AccessibilityReader
  desktop: {
    apps: Pick<DesktopApps, 'listRunningApps' | 'getFrontmostApp'>
    screen: Pick<DesktopScreen, 'captureScreenshot'>
  }
  appPatternMemory: Pick<AppPatternMemory, 'buildMemoryBlock'>
  now: () => number
  log: (message: string) => void
}

export class ClaudeContext {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Empty when there is nothing to say. */
  async build(prompt: string, recentTasks: string[]): Promise<string> {
    // A document that speaks of a display is no reason to look at the user's.
    const wantsScreen = ASKS_FOR_SCREEN.test(wordsOfUser(prompt)) && !HOLDS_PICTURE.test(prompt)
    const sections = await Promise.all([
      this.#describePatterns(),
      this.#readFrontWindow(),
      this.#describePrograms(recentTasks),
      wantsScreen ? this.#captureScreen() : '',
    ])
    const context = sections.filter(Boolean).join('\n')
    return context && `<tarvio-context>\n${withoutClosingTag('tarvio-context', context)}\n</tarvio-context>`
  }

  #describePatterns(): string {
    const { appPatternMemory, log } = this.#dependencies
    try {
      const patterns = appPatternMemory.buildMemoryBlock(PATTERNS_TOLD)
      return patterns && block('memory', patterns.replace(/^/gm, '  '))
    } catch (error) {
      log(`[tarvio-context] what is known of programs was not read: ${errorMessage(error)}`)
      return ''
    }
  }

  async #readFrontWindow(): Promise<string> {
    const reading = within(READER_TIMEOUT_MS, this.#dependencies.elementReader.readAccessibilityTree())
    const text = await reading.then(
      ({ llmText }) => llmText,
      () => '',
    )
    return text.length > MIN_SNAPSHOT_LENGTH ? block('a11y-snapshot', markCut(text, MAX_SNAPSHOT_LENGTH)) : ''
  }

  async #describePrograms(recentTasks: string[]): Promise<string> {
    const { apps } = this.#dependencies.desktop
    const [running, front] = await Promise.all([
      settle(within(RUNNING_APPS_TIMEOUT_MS, apps.listRunningApps())),
      settle(within(FRONT_APP_TIMEOUT_MS, apps.getFrontmostApp())),
    ])
    if (!running.ok || !front.ok) return ''
    const lines = [
      front.value && `Frontmost app: ${front.value}`,
      running.value.length > 0 && `Running apps: ${running.value.join(', ')}`,
      recentTasks.length && ['Recent tasks:', ...recentTasks.map((task, at) => `  ${at + 1}. ${task}`)].join('\n'),
    ]
    const text = lines.filter(Boolean).join('\n')
    return text && block('session', text)
  }

  async #captureScreen(): Promise<string> {
    const { desktop, now, log } = this.#dependencies
    try {
      const dataUrl = await desktop.screen.captureScreenshot()
      const path = join(tmpdir(), `tarvio-screen-${now()}.jpg`)
      const picture = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64')
      await writeFile(path, picture, { mode: 0o600, flag: 'wx' }) // others use that folder too
      return block(
        'screenshot',
        `A screenshot of the user's current screen has been saved at: ${path}
You can view it using your Read tool to see exactly what the user sees. Tarvio's own overlay window has been excluded from the capture.`,
      )
    } catch (error) {
      log(`[tarvio-context] screenshot failed: ${errorMessage(error)}`)
      return ''
    }
  }
}

function within<Value>(timeoutMs: number, call: Promise<Value>): Promise<Value> {
  const isLate = wait(timeoutMs, undefined, { ref: false }).then(() => Promise.reject(new Error('It took too long.')))
  return Promise.race([call, isLate])
}

function block(tag: string, text: string): string {
  return `<${tag}>\n${withoutClosingTag(tag, text)}\n</${tag}>`
}
