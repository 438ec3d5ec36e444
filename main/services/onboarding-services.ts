/** The services behind the steps of the onboarding wizard that set up the device. */
import type { Frame } from '../app/frame.ts'
import { BrowserExtensionSetup } from '../app/onboarding/browser-extension-setup.ts'
import { DevicePermissions } from '../app/onboarding/device-permissions.ts'
import { BootstrapJobRunner } from '../app/onboarding/installs/bootstrap-job-runner.ts'
import { DependencyDetectors } from '../app/onboarding/installs/dependency-detection.ts'
import { OllamaModels } from '../app/onboarding/installs/ollama-models.ts'
import type { OnboardingGate } from '../app/onboarding/onboarding-gate.ts'
import { answerOnboardingRequests } from '../app/onboarding/onboarding-requests.ts'
import { OnboardingStateStore } from '../app/onboarding/onboarding-state-store.ts'
import type { ChromeExtensionBridge } from '../browser/extension/chrome-extension-bridge.ts'
import type { BrowserExtensionFiles } from '../browser/extension/extension-files.ts'
import type { UserDesktop } from '../computer-use/desktop/user-desktop.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { OllamaDaemon } from '../providers/ollama/ollama-daemon.ts'
import { ollamaFetch } from '../providers/ollama/ollama-fetch.ts'
import type { ServedPages } from './served-pages.ts'

/**
 * Most of these are passed on by spread to the detectors, the permissions and the extension setup,
 * so the names have to match what those constructors expect.
 */
type Dependencies = {
  frame: Frame
  programs: LocalPrograms
  signIns: CliSignIns
  ollamaDaemon: OllamaDaemon
  desktop: UserDesktop
  chromeExtensionBridge: ChromeExtensionBridge
  browserExtensionFiles: BrowserExtensionFiles
  flushDeferredMachineToken: (reason: string) => void
}

/**
 * Builds the models before the detectors, and both before the job runner that takes them. The
 * detectors stay inside; callers get the four services that are returned.
 */
export function createOnboardingServices(dependencies: Dependencies) {
  const { frame, programs, ollamaDaemon, desktop } = dependencies
  const { shell, accounts, logMain } = frame
  // Common ground of the onboarding services. The folder is the device's and not the account's, so
  // what is stored there does not change with the account. As it is spread after `dependencies`,
  // its entries win where names meet.
  const device = {
    deviceFolder: () => accounts.getDeviceUserDataPath(),
    environment: process.env,
    platform: process.platform,
    now: Date.now,
    log: (message: string) => logMain(`[onboarding] ${message}`),
  }

  // One instance serves both the detectors and the job runner, so what finds the models and what
  // installs them work on the same object.
  const ollamaModels = new OllamaModels({
    programs,
    // The arrows call the daemon as its methods' receiver; passed bare, the methods would lose
    // `this`.
    ensureOllamaDaemon: () => ollamaDaemon.ensureOllamaDaemon(),
    refreshOllamaProviderModels: () => ollamaDaemon.refreshOllamaProviderModels(),
    fetch: ollamaFetch,
  })
  const detectors = new DependencyDetectors({ ...dependencies, ...device, ollamaModels })
  return {
    onboardingStateStore: new OnboardingStateStore(device),
    bootstrapJobRunner: new BootstrapJobRunner({ ...device, programs, ollamaModels, detectors }),
    devicePermissions: new DevicePermissions({
      ...dependencies,
      ...device,
      system: shell.system,
      // `desktop.screen` is looked up at the moment of the capture, not when the permissions
      // service is built.
      captureScreenshot: () => desktop.screen.captureScreenshot(),
    }),
    browserExtensionSetup: new BrowserExtensionSetup({ ...dependencies, ...device, system: shell.system }),
  }
}

/**
 * The gate is not made by the factory above: the caller has to add it, together with what the
 * pages need.
 */
type OnboardingPages = ServedPages & ReturnType<typeof createOnboardingServices> & { gate: OnboardingGate }

/**
 * Joins the requests of the wizard to the gate, which decides what follows a completed step, the
 * finish or a logout. These three callbacks stand after the spread, so a service of the same name
 * cannot displace them.
 */
export function serveOnboardingPages(services: OnboardingPages): void {
  const { frame, pageCalls, gate } = services
  answerOnboardingRequests(pageCalls.answer, {
    ...services,
    onCompleteStep: (state) => gate.onCompleteStep(state),
    onFinish: () => gate.onFinish(),
    onLogoutToOnboarding: () => gate.onLogoutToOnboarding(),
    now: Date.now,
    log: (message) => frame.logMain(`[onboarding] ${message}`),
  })
}
