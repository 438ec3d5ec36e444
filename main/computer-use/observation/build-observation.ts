/*
 * Combines the readings of one turn into an observation and adds two things derived from them: a
 * fingerprint of short comparable values, and flags for which sources delivered something. The
 * window list is cut first, and the same cut list feeds the workspace snapshot, the observation
 * and the fingerprint. The earlier observation is handed only to the workspace snapshot, which
 * relates the windows of both turns.
 */
import type { CuaObservation, ObservationFingerprint } from './observation.ts'
import { hashOf, shortHash } from './short-hash.ts'
import { buildWorkspaceSnapshot, MAX_WORKSPACE_WINDOWS } from './window-workspace.ts'

/** What was read of the desktop for one turn. */
export type ObservationInput = Pick<CuaObservation, 'screen' | 'targetDisplay' | 'frontmostApp' | 'browser'> &
  Omit<CuaObservation['desktop'], 'workspace'> & {
    timestamp?: number
    /** Of the turn before. */
    previousObservation: CuaObservation | null
  }

/** Puts together what was read, and says how it differs from the turn before. */
export function buildCuaObservation(input: ObservationInput): CuaObservation {
  const { screen, targetDisplay, frontmostApp, browser, previousObservation } = input
  const { screenshotDataUrl, isScreenshotNew } = input
  const { a11yText, a11yNodeCount, a11yParseOk, a11yAppName, a11yTreeHash } = input
  const visibleWindows = input.visibleWindows.slice(0, MAX_WORKSPACE_WINDOWS)
  // With no active window reported, the first visible one is taken; null remains only if there is
  // none either.
  const activeWindow = input.activeWindow ?? visibleWindows[0] ?? null
  // One sign is enough. With "TextEdit" in front but a tree read from "Safari", the mode is still
  // browser.
  const isInBrowser = browser?.available === true || isBrowserAppName(frontmostApp) || isBrowserAppName(a11yAppName)
  // Built without fingerprint and sources, because the fingerprint is computed from this finished
  // part.
  const observation = {
    timestamp: input.timestamp ?? Date.now(),
    screen,
    mode: isInBrowser ? ('browser' as const) : ('desktop' as const),
    frontmostApp,
    targetDisplay,
    desktop: {
      a11yText,
      a11yNodeCount,
      a11yParseOk,
      a11yAppName,
      a11yTreeHash,
      screenshotDataUrl,
      isScreenshotNew,
      activeWindow,
      visibleWindows,
      workspace: buildWorkspaceSnapshot({ activeWindow, visibleWindows, targetDisplay, previousObservation }),
    },
    browser,
  }
  // The flags tell what was really obtained: an empty tree text or an empty excerpt counts as not
  // read.
  return {
    ...observation,
    fingerprint: takeFingerprint(observation),
    sources: {
      a11y: a11yText !== '',
      screenshot: !!screenshotDataUrl,
      browserDom: !!(browser?.domExcerpt || browser?.textExcerpt),
      browserScreenshot: !!browser?.screenshotDataUrl,
      windowMetadata: activeWindow !== null,
    },
  }
}

/** Also names such as "Search" count, which contain one. */
export function isBrowserAppName(name: string | null | undefined): boolean {
  return /chrome|chromium|brave|edge|arc|firefox|safari/i.test(name ?? '')
}

/**
 * Reduces the observation to names, keys and hashes, so two turns can be compared field by field
 * without holding texts and pictures against each other. What was absent becomes null where a
 * fallback is given.
 */
function takeFingerprint(observation: Omit<CuaObservation, 'fingerprint' | 'sources'>): ObservationFingerprint {
  const { mode, frontmostApp, targetDisplay, desktop, browser } = observation
  const { activeWindow, visibleWindows, workspace } = desktop
  const taskOriginKey = workspace?.taskOriginWindow?.key ?? null
  return {
    mode,
    frontmostApp,
    displayId: targetDisplay?.id ?? null,
    a11yTreeHash: desktop.a11yTreeHash,
    windowOwner: activeWindow?.ownerName ?? null,
    windowTitle: activeWindow?.title ?? null,
    windowBoundsHash: activeWindow?.bounds ? hashOf(activeWindow.bounds) : null,
    windowStackHash:
      visibleWindows.length > 0
        ? hashOf(
            visibleWindows.map(({ id, ownerName, title, layer, isOnScreen, bounds }) => ({
              id,
              ownerName,
              title,
              layer,
              isOnScreen,
              bounds,
            })),
          )
        : null,
    workspaceHash:
      workspace &&
      hashOf({
        activeKey: workspace.activeKey,
        primaryWindowKey: workspace.primaryWindowKey,
        modalWindowKey: workspace.modalWindowKey,
        attentionWindowKey: workspace.attentionWindowKey,
        taskOriginKey,
        nodes: workspace.nodes.map(({ key, role, onTargetDisplay }) => ({ key, role, onTargetDisplay })),
      }),
    attentionWindowKey: workspace?.attentionWindowKey ?? null,
    taskOriginKey,
    workspaceTaskHash: workspace?.taskHash ?? null,
    workspaceTransitionKind: workspace?.transition.kind ?? null,
    browserUrl: browser?.url ?? null,
    browserTitle: browser?.title ?? null,
    browserDomHash: shortHash(browser?.domExcerpt || browser?.textExcerpt),
    screenshotHash: shortHash(desktop.screenshotDataUrl || browser?.screenshotDataUrl),
  }
}
