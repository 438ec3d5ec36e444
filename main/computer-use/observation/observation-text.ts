/** Words an observation for the model that works with the desktop. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { AccessibilityReading, NumberedElement } from '../desktop/elements.ts'
import { numberInteractiveElements } from '../desktop/numbered-elements.ts'
import { buildActionLadder } from '../judgement/perception-hints.ts'
import { wordForDesktop } from '../loop/desktop-wording.ts'
import { buildModePrompt } from '../loop/mode-prompt.ts'
import type { CuaObservation } from './observation.ts'
import { buildDomPromptBlock, buildWorkspacePromptBlock } from './prompt-blocks.ts'
import { shortenElementList, shortenTree } from './told-elements.ts'

/**
 * Counts the active window too, so at most four others are listed, numbered 2 to 5.
 */
const MAX_WINDOWS = 5
const NO_TREE = '[No tree]'
const UNRELIABLE_TREE =
  'Accessibility tree is unreliable in this context. Use the screenshot and keyboard shortcuts until structure returns.'
/** Of a display that doesn't begin in the corner of the desktop. */
const ELSEWHERE =
  'The places of elements and windows count from the corner of the whole desktop: subtract the origin for click_coordinate and the other tools that take coordinates.'
const ON_OTHER_DISPLAY =
  'It is NOT on the target display, which pictures and coordinates are of: use list_displays and select_display first.'

/**
 * The reading supplies the tree and its elements, the observation everything about displays,
 * windows and the page. The map belongs to the caller, who finds the numbers of this turn in it
 * afterwards.
 */
export type ObservationTextInput = {
  /** The task, or a warning. */
  header?: string | undefined
  reading: AccessibilityReading
  observation: CuaObservation
  screenshotOnly: boolean
  frontmostApp: string | null
  /** Is filled anew with the numbers that stand in the text, or only in the picture. */
  numberedElements: Map<number, NumberedElement>
  traceSummary?: string | undefined
  recoveryNote?: string | undefined
}

/**
 * Joins the blocks with blank lines and leaves out the empty ones, so each helper may return
 * nothing when it has nothing to tell.
 */
export function buildObservationText(input: ObservationTextInput, isMac = process.platform === 'darwin'): string {
  const { header, reading, observation, screenshotOnly, traceSummary, recoveryNote } = input
  const hasBrowser = observation.browser?.available === true
  // Has to run before the blocks are built, since describeTree lists the elements from the map. It
  // runs for a screenshot-only turn as well, where the text may show no list.
  numberElements(input)
  const blocks = [
    header,
    buildModePrompt(screenshotOnly, reading.llmText, hasBrowser, isMac),
    recoveryNote && `Recovery hint: ${recoveryNote}`,
    traceSummary && `Recent interaction trace:\n${traceSummary}`,
    describeCurrentApp(input, isMac) + (screenshotOnly && !hasBrowser ? UNRELIABLE_TREE : describeTree(input)),
    ...describeDisplayAndWindows(observation),
    buildDomPromptBlock(observation),
    buildActionLadder(observation),
  ]
  return blocks.filter(Boolean).join('\n\n')
}

/**
 * Names the app that the tree was read from, and the one in front only if that is unknown. The
 * warning needs both names and ignores case, so "Safari" and "safari" count as the same app.
 */
function describeCurrentApp({ reading, frontmostApp }: ObservationTextInput, isMac: boolean): string {
  const readApp = reading.appName && oneLine(reading.appName)
  const frontApp = frontmostApp && oneLine(frontmostApp)
  const isElsewhere = readApp && frontApp && readApp.toLowerCase() !== frontApp.toLowerCase()
  const warning = `WARNING: Frontmost app is "${frontApp}" but a11y tree is from "${readApp}". Use cmd+tab to switch if needed.`
  const sentences = [
    `Current app: ${readApp || frontApp || 'unknown'}.`,
    isElsewhere && wordForDesktop(warning, isMac),
    'Stay in this app unless the task requires switching.',
  ]
  // Ends with its own blank line because the tree is appended directly, not joined as a separate
  // block.
  return `${sentences.filter(Boolean).join(' ')}\n\n`
}

/** By an older number another element would be clicked than the one that the model sees. */
function numberElements({ reading, numberedElements }: ObservationTextInput): void {
  // Emptied in place rather than replaced, as the caller holds this same map.
  numberedElements.clear()
  for (const element of numberInteractiveElements(reading.tree ?? [])) numberedElements.set(element.num, element)
}

function describeTree({ reading, numberedElements }: ObservationTextInput): string {
  const { llmText, nodeCount, appName } = reading
  // Also covers a tree that is empty after shortening.
  const text = shortenTree(llmText) || NO_TREE
  const app = appName ? `, app: ${oneLine(appName)}` : ''
  const title = `Accessibility Tree (${nodeCount} elements${app}):\n${text}`
  // Without elements the heading about click_element would promise numbers that don't exist.
  if (numberedElements.size === 0) return title
  const lines = Array.from(numberedElements.values(), ({ num, role, name, bbox: [x, y, width, height] }) => {
    return `  [${num}] ${role}${name ? ` "${oneLine(name)}"` : ''} (${width}x${height} @${x},${y})`
  })
  // Shortened apart from the tree, and only as text: an element whose line is dropped keeps its
  // number in the map.
  const list = shortenElementList(lines.join('\n'))
  return [title, '', 'Interactive Elements (use these numbers with click_element):', list].join('\n')
}

/**
 * Returns the blocks in reading order: display, workspace, active window, then the others. Absent
 * parts are left out, apart from the workspace block, which the caller filters if it is empty.
 */
function describeDisplayAndWindows(observation: CuaObservation): string[] {
  const { targetDisplay, desktop } = observation
  const { activeWindow, visibleWindows, workspace } = desktop
  const blocks: string[] = []
  if (targetDisplay) {
    const { id, originX, originY, width, height } = targetDisplay
    const place = `Origin: ${originX},${originY}\nSize: ${width}x${height}`
    // A display at 0,0 needs no remark, as both ways of counting agree there. With an origin of
    // 1920,0 an element at x 2000 has to be clicked at 80.
    const remark = originX || originY ? `\n${ELSEWHERE}` : ''
    blocks.push(`## Target Display\nDisplay: ${id ?? 'unknown'}\n${place}${remark}`)
  }
  blocks.push(buildWorkspacePromptBlock(observation))
  if (activeWindow) {
    const { ownerName, title, bounds } = activeWindow
    const place = bounds ? `${bounds.width}x${bounds.height} @${bounds.x},${bounds.y}` : 'bounds unknown'
    // The note about another display appears only if the first workspace node is explicitly marked
    // as off the target; without a workspace nothing is claimed.
    const lines = [
      '## Active Window',
      'Index: 1',
      `Owner: ${oneLine(ownerName || 'unknown')}`,
      `Title: ${oneLine(title || '[untitled]')}`,
      `Bounds: ${place}`,
      ...(workspace?.nodes[0]?.onTargetDisplay === false ? [ON_OTHER_DISPLAY] : []),
    ]
    blocks.push(lines.join('\n'))
  }
  // The first window is skipped because the active one already has index 1, so the second window
  // in the list becomes number 2.
  const others = visibleWindows.slice(1, MAX_WINDOWS).map(({ ownerName, title }, index) => {
    return oneLine(`${index + 2}. ${ownerName || 'unknown'} — ${title || '[untitled]'}`)
  })
  if (others.length > 0) blocks.push(['## Visible Windows', ...others].join('\n'))
  return blocks
}
