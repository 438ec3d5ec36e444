import type { Log } from '../../app/log.ts'
import type { DesktopScreen } from '../desktop/desktop.ts'

const USUAL_SIZE = { width: 1_920, height: 1_080 }
const MIN_SWAPPED_WIDTH = 1_080

type Dependencies = { screen: Pick<DesktopScreen, 'getTargetDisplay'>; log: Log }

/** Some systems tell width and height of a large display the wrong way round, but not of one that is known to be turned. */
export async function getCorrectedScreenSize({
  screen,
  log,
}: Dependencies): Promise<{ width: number; height: number }> {
  const display = await screen.getTargetDisplay().catch(() => null)
  if (!display) return USUAL_SIZE
  const { width, height, isTurned } = display
  if (isTurned || height <= width || width < MIN_SWAPPED_WIDTH) return { width, height }
  log('cua', `[screen] Detected swapped dimensions ${width}x${height} — correcting to ${height}x${width}`)
  return { width: height, height: width }
}
