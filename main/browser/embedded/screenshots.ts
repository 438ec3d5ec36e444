/** Pictures for a model, as large as its budget allows. */
import type { CompressionApplied } from './action-result.ts'
import { type BrowserTab, PAGE_HEIGHT, PAGE_WIDTH } from './browser-tab.ts'
import { isSwitchedOn } from './switches.ts'

const DEFAULT_BUDGET_TOKENS = 150_000
/**
 * Counted on the base64 text, not on the bytes of the JPEG: 150,000 tokens allow 600,000
 * characters, which is about 450,000 bytes of picture.
 */
const CHARACTERS_PER_TOKEN = 4
/** From the best to the smallest. */
const LADDER = [
  { width: 1_920, quality: 80 },
  { width: 1_920, quality: 60 },
  { width: 1_280, quality: 80 },
  { width: 1_280, quality: 60 },
  { width: 1_280, quality: 40 },
  { width: 768, quality: 60 },
  { width: 768, quality: 40 },
]

export type Screenshot = { dataUrl: string; applied: CompressionApplied; exceeded_budget: boolean }
/** Answers the page as a JPEG of at most that width. */
export type TakePicture = (quality: number, width: number) => Promise<Buffer>

/**
 * Unset, zero, negative or unreadable values all fall back to the default, since NaN > 0 is false.
 * So does 0.5, which is cut to 0.
 */
export function screenshotBudget(): number {
  const budget = Math.trunc(Number(process.env['TARVIO_SCREENSHOT_TOKEN_BUDGET']))
  return budget > 0 ? budget : DEFAULT_BUDGET_TOKENS
}

/**
 * Goes down the ladder and takes a new picture on each rung until one fits. If none does, the last
 * one is returned with `exceeded_budget` set, so a caller has to look at that flag.
 */
export async function captureScreenshotWithinBudget(
  takePicture: TakePicture,
  budget = screenshotBudget(),
): Promise<Screenshot> {
  const isUnlimited = isSwitchedOn('TARVIO_DISABLE_SCREENSHOT_COMPRESSION')
  let smallest: Screenshot | undefined
  let failure: unknown
  for (const [step, { width, quality }] of LADDER.entries()) {
    // A page narrower than the rung is not enlarged, so neighbouring rungs may differ in quality
    // alone.
    const finalWidth = Math.min(width, PAGE_WIDTH)
    try {
      const jpeg = (await takePicture(quality, finalWidth)).toString('base64')
      const tokens = Math.ceil(jpeg.length / CHARACTERS_PER_TOKEN)
      // Kept even when it is too large, so that a failure on a later rung still leaves a picture
      // to return.
      smallest = {
        dataUrl: `data:image/jpeg;base64,${jpeg}`,
        applied: {
          original_width: PAGE_WIDTH,
          original_height: PAGE_HEIGHT,
          final_width: finalWidth,
          final_height: Math.round((PAGE_HEIGHT * finalWidth) / PAGE_WIDTH),
          jpeg_quality: quality,
          estimated_tokens: tokens,
          budget_tokens: budget,
          compression_steps: step,
        },
        exceeded_budget: !isUnlimited && tokens > budget,
      }
      // Without a limit nothing counts as exceeded, and the first picture taken is the answer.
      if (!smallest.exceeded_budget) return smallest
    } catch (error) {
      failure = error
      break // the next rung would wait as long for nothing
    }
  }
  if (smallest) return smallest
  // Reached only when the very first rung failed, because each picture taken sets `smallest`.
  throw failure
}

export function describeOverrun({ applied }: Screenshot): string {
  const { compression_steps, final_width, final_height, jpeg_quality, estimated_tokens, budget_tokens } = applied
  return `(steps=${compression_steps} final=${final_width}x${final_height} q=${jpeg_quality} tokens≈${estimated_tokens} budget=${budget_tokens})`
}

export function captureTab(tab: BrowserTab): Promise<Screenshot> {
  return captureScreenshotWithinBudget((quality, width) => tab.capture(quality, width))
}
