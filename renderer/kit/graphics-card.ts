/** Drivers that leave the work to the processor. */
const PROCESSOR = /SwiftShader|llvmpipe|Basic Render/

/**
 * Where the processor draws, a blurred backdrop takes it up to half a second for each frame: with a dialog open, whatever moves
 * would bring the page to a standstill. There its root element is marked, and no backdrop is blurred.
 */
export function markMissingGraphicsCard(): () => void {
  const waiting = requestIdleCallback(() => {
    document.documentElement.toggleAttribute('data-no-graphics-card', !hasGraphicsCard())
  })
  return () => cancelIdleCallback(waiting)
}

function hasGraphicsCard(): boolean {
  const context = new OffscreenCanvas(1, 1).getContext('webgl', { failIfMajorPerformanceCaveat: true })
  if (!context) return false
  const names = context.getExtension('WEBGL_debug_renderer_info')
  const driver = String(context.getParameter(names?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER))
  context.getExtension('WEBGL_lose_context')?.loseContext()
  return !PROCESSOR.test(driver)
}
