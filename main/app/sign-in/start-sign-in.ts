import { errorMessage } from '../../../window-bridge/result.ts'
import { BUILT_IN_WORKER_ADDRESS } from '../../../window-bridge/worker-address.ts'
import type { Services } from '../../services.ts'
import { getWorkerBaseUrl } from '../../worker-address.ts'
import { answerAccountRequests } from '../accounts/account-requests.ts'
import type { Frame } from '../frame.ts'
import type { AppMode } from '../run-mode.ts'
import { answerSyncRequests } from '../sync/sync-requests.ts'
import { openInDefaultBrowser } from '../web-addresses.ts'
import { receiveAuthCallbacks } from './auth-callbacks.ts'
import { answerSignInRequests } from './sign-in-requests.ts'

/** Before the first window opens, since its page asks at once how to sign in. */
export async function startSignIn(
  frame: Frame,
  services: Services,
  mode: AppMode,
  started: Promise<void>,
): Promise<void> {
  const { shell, logMain } = frame
  const { pageCalls, onboardingWindow, overlay } = services
  const accountService = mode === 'desktop' ? await startAccountService(frame) : null

  pageCalls.answer('tarvio:open-external', (url) => {
    // Only the wizard leads to the sign-in page. In an answer of the chat, a link to it would sign in for a stranger.
    if (onboardingWindow.getOnboardingWindow()) accountService?.expectSignIn(url)
    return openInDefaultBrowser(shell.system, url, (message) => logMain(`openExternal failed: ${message}`))
  })
  const workerBaseUrl = accountService?.address ?? getWorkerBaseUrl()
  answerSignInRequests(pageCalls.answer, { ...services, workerBaseUrl })
  answerAccountRequests(pageCalls.answer, { ...services, openExternal: (url) => shell.system.openAddress(url) })
  answerSyncRequests(pageCalls.answer, {
    ...services,
    accounts: frame.accounts,
    appVersion: shell.app.version,
    now: Date.now,
    log: (message) => logMain(`[sync] ${message}`),
  })
  receiveAuthCallbacks({
    app: shell.app,
    getWindow: () => onboardingWindow.getOnboardingWindow() ?? overlay.mainWindow,
    argv: process.argv,
    started,
    logMain,
  })
}

/** Runs only where no other worker is named; there would be no local sign-in to fall back on. */
async function startAccountService({ shell, logMain }: Frame) {
  if (getWorkerBaseUrl() !== BUILT_IN_WORKER_ADDRESS) return null
  const { AccountService } = await import('../../account-service/index.ts')
  const accountService = new AccountService(Date.now)
  const usualPort = Number(new URL(BUILT_IN_WORKER_ADDRESS).port)
  for (const port of [usualPort, 0]) {
    try {
      await accountService.listen(port)
      shell.app.onWillQuit(() => accountService.close())
      return accountService
    } catch (error) {
      // The port belongs to the computer, and somebody else who is logged in to it may run Tarvio too.
      logMain(`[account-service] cannot listen on port ${port}: ${errorMessage(error)}`)
    }
  }
  return null
}
