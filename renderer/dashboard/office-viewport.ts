const REPEATS_MS = [400, 2_000]

type Scene = { contentWindow: { postMessage(message: object, targetOrigin: string): void } | null }
type SceneDocument = { querySelector(selector: string): unknown }

/**
 * Tells the office scene how much of its left side is covered, and again later, since the scene may still be loading.
 * Returns the function that cancels what is left of the repeats.
 */
export function tellOfficeViewport(page: SceneDocument, leftInset: number): () => void {
  const tell = () => {
    const scene = page.querySelector('iframe[title="Roomlet"]') as Scene | null
    scene?.contentWindow?.postMessage({ type: 'roomlet:viewport', leftInset }, '*')
  }
  tell()
  const timers = REPEATS_MS.map((delay) => setTimeout(tell, delay))
  return () => {
    for (const timer of timers) clearTimeout(timer)
  }
}
