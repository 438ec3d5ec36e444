/** The ways by which the user reaches Tarvio from a phone or a team chat. */
import type { Frame } from '../app/frame.ts'
import type { PickedPaths } from '../app/picked-paths.ts'
import { openInDefaultBrowser } from '../app/web-addresses.ts'
import type { DocumentTexts } from '../attachments/document-texts.ts'
import { CliThreads } from '../cli/daemons/cli-threads.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import { ExternalBridgeServer } from '../messaging/bridge/external-bridge-server.ts'
import { prepareExternalMedia } from '../messaging/bridge/external-media.ts'
import { MainChatThreads } from '../messaging/bridge/main-chat-threads.ts'
import { messagingDownloadsFolder } from '../messaging/daemon-contract.ts'
import { DaemonControlClient } from '../messaging/daemon-control-client.ts'
import { readDaemonControlToken, readOrCreateDaemonControlToken } from '../messaging/daemon-control-token.ts'
import { MessagingDaemon } from '../messaging/messaging-daemon.ts'
import { answerMessagingRequests } from '../messaging/messaging-requests.ts'
import { answerWorkerRequests } from '../messaging/worker-requests.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { getWorkerBaseUrl } from '../worker-address.ts'
import type { createAccountServices } from './account-services.ts'
import type { ChannelServices } from './channel-services.ts'
import type { ChatServices } from './chat-services.ts'
import type { createCliChatServices } from './cli-chat-services.ts'
import type { createConnectorServices } from './connector-services.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

/**
 * Callers hand over whole services under these names, and several constructors below receive the
 * full set by spread. A renamed key therefore has to change here and in those constructors alike.
 */
type Dependencies = Pick<ChatServices, 'tarvioEngine' | 'chatModels' | 'userFacts' | 'factExtraction'> &
  Pick<ReturnType<typeof createCliChatServices>, 'cliDispatcher'> &
  Pick<ReturnType<typeof createAccountServices>, 'machineToken'> &
  Pick<ChannelServices, 'externalChannels'> &
  Pick<ModelServices, 'media' | 'creditTracker'> & {
    frame: Frame
    programs: LocalPrograms
    documentTexts: DocumentTexts
    pickedPaths: PickedPaths
  }

/**
 * Builds the control client first, since the daemon takes it, and the thread records before the
 * bridge server, which reaches them through `MainChatThreads`.
 */
export function createMessagingServices(dependencies: Dependencies) {
  const { frame, tarvioEngine, chatModels, machineToken } = dependencies
  const { shell, accounts, logMain: log } = frame
  // Evaluated at each use, so the token and the downloads are looked for under the account that is
  // current then. Client and bridge server must both go through it, or they would look for the
  // token in different folders.
  const locateUserData = () => accounts.getAccountUserDataRoot()
  const daemonControl = new DaemonControlClient({ readToken: () => readDaemonControlToken(locateUserData()) })
  // Kept inside this factory: the bridge server's `MainChatThreads` is what receives it, and it is
  // not among the returned services.
  const threads = new CliThreads(
    new JsonRecordFile({
      locate: () => accounts.getAccountTarvioPath('cli-threads.json'),
      log: (message) => log(`[cli-threads] ${message}`),
    }),
    'main-chat',
  )
  return {
    daemonControl,
    messagingDaemon: new MessagingDaemon({
      ...dependencies,
      app: shell.app,
      accounts,
      daemonControl,
      environment: process.env,
      log,
    }),
    externalBridgeServer: new ExternalBridgeServer({
      ...dependencies,
      // The server's side uses the function that may also create the token, while the control
      // client above merely reads it.
      getToken: () => readOrCreateDaemonControlToken(locateUserData()),
      engine: tarvioEngine,
      // Asked for each time, so a model that becomes usable while the app runs can be found
      // without building the server again. The arrow also keeps `chatModels` as the receiver.
      findFirstUsableApiModel: () => chatModels.findFirstUsableApiModel(),
      // Adds to each call what the bridge itself need not know: the services, the downloads folder
      // and the log. The last two stand after the spread, so they win over dependencies of the
      // same name.
      prepareMedia: (media) =>
        prepareExternalMedia(media, {
          ...dependencies,
          locateDownloads: () => messagingDownloadsFolder(locateUserData()),
          log,
        }),
      readMachineToken: () => machineToken.readMachineToken(),
      threads: new MainChatThreads({ engine: tarvioEngine, threads }),
      log,
    }),
  }
}

type MessagingPages = ServedPages &
  ReturnType<typeof createMessagingServices> &
  Pick<ChannelServices, 'externalChannels'> &
  Pick<ReturnType<typeof createConnectorServices>, 'cloudWorker' | 'customMcpServers'> & {
    connectorsChanged: () => void
  }

/**
 * Registers two groups of handlers over one set of services. `answer` is handed over detached from
 * `pageCalls`, so it must work without `this`.
 */
export function serveMessagingPages(services: MessagingPages): void {
  const { frame, pageCalls } = services
  const { accounts, logMain: log } = frame
  const { system } = frame.shell
  // The three own entries come after the spread and so replace services of the same name. The root
  // is a function because the account may change after the handlers are registered.
  const common = { ...services, getUserDataRoot: () => accounts.getAccountUserDataRoot(), now: Date.now, log }
  answerMessagingRequests(pageCalls.answer, common)
  // The base address is read once, at registration, and stays the same for these handlers. The
  // other entries extend `common` for the worker requests alone.
  answerWorkerRequests(pageCalls.answer, {
    ...common,
    workerBaseUrl: getWorkerBaseUrl(),
    fetch: system.fetch,
    // A reason passed back by the opener ends up in the log, marked as coming from the worker
    // requests.
    openInBrowser: (address) => openInDefaultBrowser(system, address, (reason) => log(`[worker] browser: ${reason}`)),
  })
}
