/** What the model sees in the course of a subtask: elements, pictures, or only pictures while the elements can't be trusted. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { WindowInfo } from '../desktop/desktop.ts'
import type { AccessibilityReading, NumberedElement } from '../desktop/elements.ts'
import { describePictureSize } from '../desktop/target-display.ts'
import { hashAccessibilityTree } from '../elements/tree-hash.ts'
import type { CuaObservation } from '../observation/observation.ts'
import { decidePerception } from '../observation/perception.ts'
import type { LoopServices } from './loop-services.ts'
import type { RunState } from './loop-state.ts'
import { describeStuckScreen } from './loop-texts.ts'

const MAX_SCREENSHOT_ONLY_STEPS = 5
const RELIABILITY_AFTER_PICTURES = 0.5

/** At one moment. */
export type Sight = {
  reading: AccessibilityReading
  frontmostApp: string | null
  activeWindow: WindowInfo | null
  visibleWindows: WindowInfo[]
  /** The newest picture there is; it may be from an earlier turn. */
  screenshot: string | null
  observation: CuaObservation
}
type Remarks = { header?: string | undefined; traceSummary?: string | undefined; recoveryNote?: string | undefined }

export class SubtaskSight {
  /** As the model was told of them last. */
  readonly numberedElements = new Map<number, NumberedElement>()
  /** How far the elements lead where they should, from 0 to 1. */
  treeReliability = 1
  wantsScreenshot = false
  current!: Sight
  readonly #services: LoopServices
  readonly #run: RunState
  /** For how long already, and which elements it began with. */
  #screenshotOnly: { steps: number; treeHash: string } | null = null
  /** Taken in this turn. */
  #picture: string | null = null

  constructor(services: LoopServices, run: RunState) {
    this.#services = services
    this.#run = run
  }

  get isScreenshotOnly(): boolean {
    return this.#screenshotOnly !== null
  }

  async lookFirst(): Promise<void> {
    await this.#look({ previous: null, wantsPicture: true, stepNumber: 0 })
  }

  /**
   * Answers whether a better model was asked for. A window that the model has chosen is where it works from now on: it would
   * else be told to go back to the one before.
   */
  async lookAgain(step: { hasChosenWindow: boolean; needsPicture: boolean }): Promise<boolean> {
    const { hasChosenWindow, needsPicture } = step
    const { consecutiveFailures, stepNumber } = this.#run
    const wantsPicture = needsPicture || this.isScreenshotOnly || this.wantsScreenshot || consecutiveFailures > 0
    if (this.#screenshotOnly) this.#screenshotOnly.steps++
    const shouldUpgrade = await this.#look({ previous: this.current, wantsPicture, stepNumber, hasChosenWindow })
    if (shouldUpgrade) this.#services.models.escalate('Escalating model')
    return shouldUpgrade
  }

  /** In the same turn, for what takes a moment to be seen. */
  async lookOnceMore(): Promise<void> {
    const { stepNumber } = this.#run
    await this.#look({ previous: this.current, wantsPicture: this.#picture !== null, stepNumber })
  }

  /** For a model that is stuck, or sees only pictures. */
  async ensurePicture({ isReported }: { isReported: boolean }): Promise<void> {
    if (!this.#picture) await this.#takePicture(isReported ? this.#run.stepNumber : undefined)
    if (this.#picture) this.current.screenshot = this.#picture
  }

  seeOnlyPictures(reason: string): void {
    const { a11yTreeHash: treeHash } = this.current.observation.desktop
    this.#screenshotOnly = { steps: 0, treeHash }
    this.#services.log(`[perception] Switching to screenshot-only mode ${reason}`)
  }

  /** What the model is told, and the picture with it. */
  async describe(remarks: Remarks = {}): Promise<{ text: string; picture: string | null }> {
    const { observer } = this.#services
    const { reading, observation, frontmostApp } = this.current
    const text = observer.buildObservationText({
      ...remarks,
      reading,
      observation,
      frontmostApp,
      numberedElements: this.numberedElements,
      screenshotOnly: this.isScreenshotOnly,
    })
    if (!this.#picture) return { text, picture: observation.browser?.screenshotDataUrl ?? null }
    const picture = await observer.markScreenshotNumbers(this.#picture, reading)
    const { targetDisplay } = observation
    return { text: targetDisplay ? `${text}\n\n${describePictureSize(targetDisplay)}` : text, picture }
  }

  /** Of a screen on which nothing moves any more. */
  describeStuck(): string {
    const { isMac } = this.#services
    const { reading } = this.current
    return describeStuckScreen(this.#run.stuckCount, reading, this.isScreenshotOnly, isMac)
  }

  async #look({
    previous,
    wantsPicture,
    stepNumber,
    hasChosenWindow = false,
  }: {
    previous: Sight | null
    wantsPicture: boolean
    stepNumber: number
    hasChosenWindow?: boolean
  }) {
    const { reader, apps, windows, observer, log } = this.#services
    const run = this.#run
    this.#picture = null
    await observer.returnToHiddenApp()
    const [reading, front, { activeWindow, visibleWindows }] = await Promise.all([
      reader.readAccessibilityTree(),
      apps.getFrontmostApp().catch(() => null),
      windows.listVisibleWindows(),
      wantsPicture && this.#takePicture(stepNumber),
    ])
    if (front) log(`[context] Frontmost app: ${front}`)
    this.#reconsiderElements(reading)

    const policy = decidePerception(reading.nodeCount, run.consecutiveFailures, stepNumber, reading.parseOk)
    if (policy.includeScreenshot && !wantsPicture) await this.#takePicture(stepNumber)
    this.wantsScreenshot = false

    const frontmostApp = front ?? reading.appName
    const screenshot = this.#picture ?? previous?.screenshot ?? null
    const seen = { reading, frontmostApp, activeWindow, visibleWindows, screenshot }
    const observation = await observer.buildTurnObservation({
      ...seen,
      isScreenshotNew: this.#picture !== null,
      previous: hasChosenWindow ? null : (previous?.observation ?? null),
    })
    const page = observation.browser?.screenshotDataUrl
    if (!screenshot && page) run.lastScreenshot = page
    this.current = { ...seen, screenshot: screenshot ?? page ?? null, observation }
    return policy.upgradeModel
  }

  /** Without one the run goes on. */
  async #takePicture(reportedStep?: number): Promise<void> {
    const { observer, onScreenshot, log } = this.#services
    try {
      this.#picture = await observer.captureCuaScreenshot()
      this.#run.lastScreenshot = this.#picture
      if (reportedStep !== undefined) onScreenshot?.(this.#picture, reportedStep)
    } catch (error) {
      log(`${reportedStep === 0 ? 'Initial screenshot' : 'Screenshot'} failed: ${errorMessage(error)}`)
    }
  }

  /** They are trusted again once they have changed, or after a while. */
  #reconsiderElements({ llmText }: AccessibilityReading) {
    const mode = this.#screenshotOnly
    if (!mode) return
    const hasChanged = hashAccessibilityTree(llmText) !== mode.treeHash
    if (!hasChanged && mode.steps < MAX_SCREENSHOT_ONLY_STEPS) return
    this.#screenshotOnly = null
    this.treeReliability = RELIABILITY_AFTER_PICTURES
    const reason = hasChanged ? 'tree hash changed' : `retry after ${mode.steps} steps`
    this.#services.log(`[perception] Reverting to a11y-first mode (${reason})`)
  }
}
