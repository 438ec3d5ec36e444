/**
 * The services behind every model call. They stand apart from `services.ts` because the app's MCP server for media needs
 * them and nothing else of the app.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { createConnectorUpdates } from '../app/connector-updates.ts'
import type { Frame } from '../app/frame.ts'
import { debugLogPath } from '../app/log.ts'
import { pushToWindow } from '../app/page-pushes.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import { createMediaServices } from '../media/media-services.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { CompletionTransport } from '../providers/completions/completion-transport.ts'
import { answerCustomApiRequests } from '../providers/custom-api-requests.ts'
import { CustomApiStore } from '../providers/custom-api-store.ts'
import { LocalModels } from '../providers/local-models.ts'
import { OllamaDaemon } from '../providers/ollama/ollama-daemon.ts'
import { ollamaFetch } from '../providers/ollama/ollama-fetch.ts'
import { OllamaSignIn } from '../providers/ollama/ollama-sign-in.ts'
import { ProviderManager } from '../providers/provider-manager.ts'
import { answerProviderRequests } from '../providers/provider-requests.ts'
import { CreditTracker } from '../providers/usage/credit-tracker.ts'
import { ModelPricing } from '../providers/usage/model-pricing.ts'
import { answerUsageRequests } from '../providers/usage/usage-requests.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = {
  frame: Frame
  programs: LocalPrograms
  signIns: CliSignIns
  /** Whether the user has just chosen the file, as for a chat. */
  isPicked?: (path: string) => boolean
}

/**
 * Derived from the factory, so a service added to its return value shows up in each type that
 * picks from this one.
 */
export type ModelServices = ReturnType<typeof createModelServices>

/**
 * The order matters: the provider manager needs the preferences, the credit tracker needs the
 * pricing, and the completion transport comes last because it takes the manager, the tracker and
 * the Ollama daemon. All of them share the one manager built here.
 */
export function createModelServices({ frame, programs, signIns, isPicked }: Dependencies) {
  const { accounts, logMain: log } = frame
  const { system } = frame.shell

  // Lies in the folder of the account, so each account has preferences of its own. The path is
  // computed by a function, not fixed at construction.
  const preferences = new JsonRecordFile({
    locate: () => accounts.getAccountUserDataPath('preferences.json'),
    log: (message) => log(`[preferences] ${message}`),
  })
  const providerManager = new ProviderManager({
    preferences,
    secrets: system.secrets,
    // Read from the sign-ins on demand, since the user can sign in or out while the manager lives.
    isOllamaSignedIn: () => signIns.ollama().authenticated,
    environment: process.env,
    now: Date.now,
    log,
  })
  // One function for the file and the store above it, so that messages of both carry the same
  // mark.
  const customApiLog = (message: string) => log(`[custom-api] ${message}`)
  const customApiStore = new CustomApiStore({
    file: new JsonRecordFile({
      locate: () => accounts.getAccountUserDataPath('custom-api-providers.json'),
      log: customApiLog,
    }),
    secrets: system.secrets,
    now: Date.now,
    log: customApiLog,
  })

  // Prices lie in the device's folder and are shared by its accounts, whereas the usage file of
  // the tracker below lies with the account. Moving either one would mix or split these records.
  const modelPricing = new ModelPricing({
    locateFile: () => join(accounts.getDeviceUserDataPath(), 'tarvio', 'pricing-config.json'),
    log,
  })
  const creditTracker = new CreditTracker({
    locateFile: () => accounts.getAccountUserDataPath('tarvio', 'usage.json'),
    pricing: modelPricing,
    // Goes through the manager at each question, so models that were added later are judged by its
    // current state.
    isCustomApiModel: (model) => providerManager.isCustomApiModel(model),
    now: Date.now,
    log,
  })

  // Gets the global `fetch`; the Ollama daemon below gets `ollamaFetch` instead. `isPicked` is
  // optional and may arrive here as undefined.
  const media = createMediaServices({
    providerManager,
    homeFolder: homedir(),
    userDataRoot: () => accounts.getAccountUserDataRoot(),
    isPicked,
    fetch,
  })

  const ollamaDaemon = new OllamaDaemon({
    programs,
    signIns,
    providerManager,
    fetch: ollamaFetch,
    logFile: debugLogPath(homedir()),
    log,
  })
  // Built after the daemon, which it takes. It shares `signIns` with the manager, whose
  // `isOllamaSignedIn` reads the same object.
  const ollamaSignIn = new OllamaSignIn({
    programs,
    signIns,
    ollamaDaemon,
    openAddress: (url) => system.openAddress(url),
    // Tells the manager of Ollama once the sign-in reports success, so that no restart is needed
    // for that step.
    onSignedIn: () => providerManager.registerOllama(),
  })
  const completionTransport = new CompletionTransport({ providerManager, creditTracker, ollamaDaemon, log })

  return {
    preferences,
    providerManager,
    customApiStore,
    modelPricing,
    creditTracker,
    media,
    ollamaDaemon,
    ollamaSignIn,
    completionTransport,
  }
}

type ModelPages = ServedPages &
  ModelServices &
  Pick<ReturnType<typeof createConnectorUpdates>, 'notifyCliConnectorStateChanged'>

/**
 * Creates `LocalModels` here, not in the factory, because its progress reports need the overlay
 * and the windows. Callers that serve no pages do without it.
 */
export function serveModelPages(services: ModelPages): void {
  const { frame, pageCalls, overlay, ollamaDaemon } = services
  const log = frame.logMain
  const localModels = new LocalModels({
    fetch: ollamaFetch,
    ensureOllamaDaemon: () => ollamaDaemon.ensureOllamaDaemon(),
    refreshOllamaProviderModels: () => ollamaDaemon.refreshOllamaProviderModels(),
    reportProgress: (progress) => {
      // Looked up for each report, as windows come and go during a download. The overlay's main
      // window goes first, then the first of all windows. With no window at all, `all()[0]` is
      // undefined and the report is dropped without an error.
      const window = overlay.mainWindow ?? frame.shell.windows.all()[0]
      if (window) pushToWindow(window, 'model:pull-progress', progress)
    },
    log,
  })
  // Takes the whole registry, while the two calls below take just its `answer` function.
  answerCustomApiRequests(pageCalls, { ...services, now: Date.now, log })
  answerProviderRequests(pageCalls.answer, { ...services, localModels })
  answerUsageRequests(pageCalls.answer, { ...services, now: Date.now })
}
