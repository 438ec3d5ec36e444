import type { PushToPages } from '../../window-bridge/messages.ts'
import type { Frame } from '../app/frame.ts'
import type { OverlayWindow } from '../app/overlay/overlay-window.ts'
import type { PageCallRegistry } from '../app/page-calls.ts'
import type { PickedPaths } from '../app/picked-paths.ts'

/** What each subsystem needs to answer the requests of the pages, beside its own services. */
export type ServedPages = {
  frame: Frame
  pageCalls: PageCallRegistry
  overlay: OverlayWindow
  pickedPaths: PickedPaths
  broadcastToWindows: PushToPages
  sendToMainWindow: PushToPages
}
