/** Observations for tests. */
import type { WindowInfo } from '../desktop/desktop.ts'
import { buildCuaObservation, type ObservationInput } from './build-observation.ts'

/**
 * Fills in whichever bounds a test leaves out.
 */
const PLACE = { x: 0, y: 0, width: 800, height: 600 }
/** The same description is the same window. */
const known: string[] = []

export function windowOf(ownerName: string, title: string, bounds: Partial<typeof PLACE> = {}): WindowInfo {
  // The bounds enter as they were passed, before the defaults are added. Leaving them out and
  // passing { x: 0 } thus makes two windows with different ids, though both end up in the same
  // place.
  const description = JSON.stringify([ownerName, title, bounds])
  if (!known.includes(description)) known.push(description)
  // Ids start at 1 in order of first use and last as long as the module is loaded: a first window
  // gets 1, another 2, and the first one asked for again gets 1.
  const shown = { id: known.indexOf(description) + 1, ownerPID: 1, iconBase64: null, layer: 0, isOnScreen: true }
  return { ...shown, ownerName, title, bounds: { ...PLACE, ...bounds } }
}

/** Of a text editor, unless said otherwise. */
export function observe(input: Partial<ObservationInput> = {}) {
  const visibleWindows = input.visibleWindows ?? [windowOf('TextEdit', 'Notes.txt')]
  // Follows the first window, so a test that passes only windows gets a matching app name.
  const frontmostApp = visibleWindows[0]?.ownerName ?? null
  return buildCuaObservation({
    screen: { width: 1920, height: 1080 },
    targetDisplay: null,
    frontmostApp,
    a11yText: '[0] AXWindow "Notes.txt"',
    a11yNodeCount: 9,
    a11yParseOk: true,
    a11yAppName: frontmostApp,
    a11yTreeHash: 'tree',
    screenshotDataUrl: null,
    isScreenshotNew: true,
    activeWindow: visibleWindows[0] ?? null,
    visibleWindows,
    browser: null,
    previousObservation: null,
    ...input,
  })
}
