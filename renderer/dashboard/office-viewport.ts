import { type ScenePage, tellScene } from '../org/office/scene-messages.ts'

const REPEATS_MS = [400, 2_000]

/**
 * Tells the office scene how much of its left side is covered, and again later, since the scene may still be loading.
 * Returns the function that cancels what is left of the repeats.
 */
export function tellOfficeViewport(page: ScenePage, leftInset: number): () => void {
  const tell = () => tellScene(page, { type: 'roomlet:viewport', leftInset })
  tell()
  const timers = REPEATS_MS.map((delay) => setTimeout(tell, delay))
  return () => {
    for (const timer of timers) clearTimeout(timer)
  }
}
