import type { AppHost, SystemHost } from '../../desktop/desktop-shell.ts'
import type { OnboardingGate } from './onboarding/onboarding-gate.ts'
import type { OverlayWindow } from './overlay/overlay-window.ts'
import { readRunMode } from './run-mode.ts'
import { withoutQuery } from './web-addresses.ts'

type Dependencies = {
  app: AppHost
  overlay: Pick<OverlayWindow, 'mainWindow' | 'createMainWindow' | 'revealWindow'>
  gate: Pick<OnboardingGate, 'isOnboardingRequired' | 'openOnboarding'>
  notify: SystemHost['notify']
  /** Changes when the app's sources are built anew. */
  getNewestBuild: () => string
  logMain: (message: string) => void
  /** Resolves with the first window: one that opens earlier would ask services that do not answer yet. */
  started: Promise<void>
}

/** Starting the app again brings the running one to the front. */
export function showOnSecondInstance(dependencies: Dependencies) {
  const { app, overlay, gate, notify, getNewestBuild, logMain, started } = dependencies
  const ownBuild = getNewestBuild()
  let ready = false
  const whenReady = started.then(() => {
    ready = true
  })

  function show(reason: string) {
    if (gate.isOnboardingRequired()) gate.openOnboarding(reason)
    else if (overlay.mainWindow) overlay.revealWindow(reason, { reposition: true })
    else overlay.createMainWindow()
  }

  app.onSecondInstance((argv) => {
    // A sign-in callback arrives this way too, and its query is secret.
    const shown = argv.map((argument) => (/^tarvio:/i.test(argument) ? withoutQuery(argument) : argument))
    logMain(`[app] second-instance ${shown.join(' ')}`)
    if (readRunMode(argv) === 'headless') return // it only asked for the lock, not for a window
    if (getNewestBuild() !== ownBuild) {
      notify({ title: 'Tarvio is still the old version', body: 'Quit it and start it again to get the new one.' })
    }
    if (ready) show('second instance')
    else whenReady.then(() => show('second instance after ready'))
  })
}
