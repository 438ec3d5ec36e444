/** What is known of this installation, and how the overlay shows itself. */
import type { RuntimeInfo } from '../../../window-bridge/chat.ts'
import { settle } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { OverlayActions, OverlayState, StaticInfo } from '../session-store-types.ts'
import { answerOf } from './bridge-answer.ts'
import type { SessionAccess } from './changes.ts'

/**
 * Carries answers of the bridge into the session state: start data, the account, ghost mode and
 * screenshots. The account's email, name and picture are part of staticInfo, so sign-in and
 * account changes are merged into it only once initStaticInfo has filled it. Calls that can fail
 * leave a usable state behind.
 */
export const INITIAL_OVERLAY: OverlayState = { ghostMode: false, permissionMode: 'ask', pinCapturing: false }

export function createOverlayActions({ getState, setState }: SessionAccess, tarvio: TarvioBridge): OverlayActions {
  return {
    async initStaticInfo() {
      const info = await answerOf(tarvio.start())
      if (info) setState({ staticInfo: toStaticInfo(info), ghostMode: info.ghostMode })
    },
    async signInToTarvio() {
      const answer = await settle(tarvio.tarvioAccountSignIn())
      if (!answer.ok) return { success: false, error: answer.error }
      if (!answer.value.success) return answer.value
      const { email, name = null, pictureUrl = null } = answer.value.account
      const { staticInfo } = getState()
      // Without staticInfo there is nothing to merge into; the sign-in still counts as a success.
      if (staticInfo) setState({ staticInfo: { ...staticInfo, email, name, pictureUrl } })
      return { success: true }
    },
    async setGhostMode(ghostMode) {
      const { ghostMode: before } = getState()
      // Shown at once, then corrected by the answer: if true was asked for and no boolean comes
      // back, the earlier value returns.
      setState({ ghostMode })
      const answer = await answerOf(tarvio.setGhostMode(ghostMode))
      // Nobody may believe that the window is hidden when it isn't.
      setState({ ghostMode: typeof answer === 'boolean' ? answer : before })
    },
    setPermissionMode: (permissionMode) => setState({ permissionMode }),
    async capturePin() {
      // The tab is noted before the wait, so the picture goes to the one that was active when the
      // capture began.
      const { pinCapturing, activeTabId, addAttachments } = getState()
      if (pinCapturing) return null
      setState({ pinCapturing: true })
      const screenshot = await settle(tarvio.takeScreenshot())
      // Lowered before the result is looked at, or a failed capture would block every later one.
      setState({ pinCapturing: false })
      if (!screenshot.ok) return screenshot.error
      if (screenshot.value) addAttachments([screenshot.value], activeTabId)
      return null
    },
  }
}

/**
 * An empty version or path gets its substitute too, while an empty email stays as it is: `??`
 * replaces only null and undefined.
 */
function toStaticInfo({ version, auth, projectPath, homePath }: RuntimeInfo): StaticInfo {
  return {
    version: version || 'unknown',
    email: auth.email ?? null,
    name: auth.name ?? null,
    pictureUrl: auth.pictureUrl ?? null,
    projectPath: projectPath || '~',
    homePath: homePath || '~',
  }
}

/** Keeps the name and picture of who is signed in. */
export function followAccount({ setState }: SessionAccess, tarvio: TarvioBridge): () => void {
  return tarvio.onTarvioAccountChanged((account) => {
    // Without an account all three fields become null, which removes the previous user's details.
    const { email = null, name = null, pictureUrl = null } = account ?? {}
    setState(({ staticInfo }) => ({ staticInfo: staticInfo && { ...staticInfo, email, name, pictureUrl } }))
  })
}
