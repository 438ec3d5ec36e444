/** What a model is told of the desktop at one moment. */
import type { DisplayGeometry, Rectangle, WindowInfo } from '../desktop/desktop.ts'

export type ClickableElement = { index: number; tag: string; text: string; selector: string }
export type PageTab = { url: string; title: string }

/**
 * With available false the prompt block for the page is empty, whatever the other fields hold.
 */
export type BrowserContext = {
  available: boolean
  source: string
  url: string | null
  title: string | null
  textExcerpt?: string | null
  /**
   * Preferred to textExcerpt in the prompt; the text steps in when this is null, missing or empty.
   */
  domExcerpt?: string | null
  screenshotDataUrl: string | null
  clickableElements?: ClickableElement[]
  tabs: PageTab[]
}

export type WorkspaceRole = 'primary' | 'modal' | 'sibling' | 'background'
export type WorkspaceNode = {
  /** Tells the window from others, from one observation to the next; one that has moved gets another key. */
  key: string
  role: WorkspaceRole
  isActive: boolean
  ownerName: string | null
  title: string | null
  sameOwnerAsActive: boolean
  onTargetDisplay: boolean
  bounds: Rectangle | null
}

export type TransitionKind =
  'initial' | 'modal_opened' | 'modal_closed' | 'window_switched' | 'stack_changed' | 'stable'
export type WorkspaceTransition = {
  kind: TransitionKind
  summary: string
  fromKey: string | null
  toKey: string | null
}
export type AttentionReason =
  'modal' | 'previous_primary' | 'previous_attention' | 'primary' | 'active' | 'first_visible'

export type WorkspaceSnapshot = {
  activeKey: string | null
  stackKey: string | null
  primaryWindowKey: string | null
  modalWindowKey: string | null
  /**
   * Has to match the key of one of the nodes to be told: the prompt looks the window up there and
   * leaves the attention line out when it finds none.
   */
  attentionWindowKey: string | null
  attentionReason: AttentionReason | null
  relatedWindowKeys: string[]
  taskFlowKind: 'handoff' | 'local'
  /**
   * Carries its own names, so the prompt can tell the origin without finding its window among the
   * nodes.
   */
  taskOriginWindow: { key: string; ownerName: string | null; title: string | null } | null
  taskHash: string | null
  taskSummary: string
  nodes: WorkspaceNode[]
  transition: WorkspaceTransition
}

/** Short hashes and names; two observations are compared by them. */
export type ObservationFingerprint = {
  mode: 'browser' | 'desktop'
  frontmostApp: string | null
  displayId: string | null
  a11yTreeHash: string | null
  windowOwner: string | null
  windowTitle: string | null
  windowBoundsHash: string | null
  windowStackHash: string | null
  workspaceHash: string | null
  attentionWindowKey: string | null
  taskOriginKey: string | null
  workspaceTaskHash: string | null
  workspaceTransitionKind: TransitionKind | null
  browserUrl: string | null
  browserTitle: string | null
  browserDomHash: string | null
  screenshotHash: string | null
}

export type CuaObservation = {
  timestamp: number
  screen: { width: number; height: number }
  mode: 'browser' | 'desktop'
  /**
   * TurnObserver falls back to the app of the reading when nothing else names one, so this and
   * a11yAppName can agree without a second source.
   */
  frontmostApp: string | null
  targetDisplay: DisplayGeometry | null
  desktop: {
    a11yText: string
    a11yNodeCount: number
    a11yParseOk: boolean
    /**
     * Can differ from frontmostApp when the elements were read from another program; the
     * observation text then warns the model.
     */
    a11yAppName: string | null
    /**
     * Made from the elements without their values, so typing into a field leaves it the same.
     */
    a11yTreeHash: string
    screenshotDataUrl: string | null
    /** It was taken for this observation, and not for an earlier one. */
    isScreenshotNew: boolean
    activeWindow: WindowInfo | null
    /** From front to back. */
    visibleWindows: WindowInfo[]
    /**
     * null when there are no visible windows; the workspace and stack hashes of the fingerprint
     * are null then too.
     */
    workspace: WorkspaceSnapshot | null
  }
  /**
   * null when a program other than a browser is in front and the task has nothing to do with web
   * pages.
   */
  browser: BrowserContext | null
  fingerprint: ObservationFingerprint
  sources: {
    a11y: boolean
    screenshot: boolean
    browserDom: boolean
    browserScreenshot: boolean
    windowMetadata: boolean
  }
}
