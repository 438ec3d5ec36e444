/** The organisation in which the agents work, and the deliveries that pass through it. */
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { answerWhenLoaded } from '../agents/manager/data/answer-when-loaded.ts'
import type { Frame } from '../app/frame.ts'
import { answerComposerRequests } from '../deliveries/attachments/composer-requests.ts'
import { createDeliveries, type DeliverySurroundings } from '../deliveries/create-deliveries.ts'
import { answerDeliveryRequests, answerReviewRequests } from '../deliveries/delivery-requests.ts'
import { AccountSubscriptions } from '../deliveries/subscriptions/account-subscriptions.ts'
import { answerSubscriptionRequests, createSubscriptionTools } from '../deliveries/subscriptions/subscription-tools.ts'
import type { TarvioEngine } from '../engine/index.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { OrganisationMemories } from '../memory/index.ts'
import type { ChartServices } from '../organisation/chart-services.ts'
import { createOrganisation } from '../organisation/create-organisation.ts'
import { answerOrganisationRequests } from '../organisation/organisation-requests.ts'
import { ShownOrganisation } from '../organisation/shown-organisation.ts'
import type { ChatServices } from './chat-services.ts'
import type { ServedPages } from './served-pages.ts'

export type OrganisationServices = ReturnType<typeof createOrganisationServices>

type Dependencies = Pick<ChartServices, 'channelSeeder'> &
  Pick<DeliverySurroundings, 'agentManager' | 'channels' | 'broadcastToWindows'> & {
    frame: Frame
    organisationMemories: OrganisationMemories
    /**
     * A function, so the chat services may be created after the organisation. It must not be
     * called before they exist.
     */
    chat: () => Pick<ChatServices, 'tarvioEngine' | 'chatModels'>
    askCli: (prompt: string) => Promise<string>
  }

/**
 * Builds the organisation first, then the deliveries on top of it, then the subscriptions on top
 * of the deliveries. The results are merged into one object, where a later key replaces an earlier
 * one of the same name.
 */
export function createOrganisationServices({ frame, chat, askCli, ...others }: Dependencies) {
  const { accounts, logMain } = frame
  const now = Date.now
  const organisation = createOrganisation({
    ...others,
    // Without a folder the path function gets no argument at all and gives the root: `locate()`
    // becomes `getAccountTarvioPath()`, `locate('x')` becomes `getAccountTarvioPath('x')`. An
    // empty string counts as no folder.
    locate: (folder) => accounts.getAccountTarvioPath(...(folder ? [folder] : [])),
    now,
    log: logMain,
  })
  const deliveries = createDeliveries({
    ...others,
    ...organisation,
    locateFile: () => accounts.getAccountTarvioPath('deliveries.jsonl'),
    locateAgentsFolder: () => accounts.getAccountTarvioPath('agents'),
    locateAttachmentsFolder: () => accounts.getAccountUserDataPath('deliveries', 'attachments'),
    // Deliveries and subscriptions need each other, so this side is resolved late.
    // `accountSubscriptions` is declared further down; calling this while `createDeliveries` still
    // runs would throw a ReferenceError.
    subscriptions: () => accountSubscriptions.service,
    now,
    log: frame.log,
  })
  // The written type breaks a circle for the compiler: this value is built from `deliveries`,
  // whose own initializer refers back to it.
  const accountSubscriptions: AccountSubscriptions = new AccountSubscriptions({
    ...others,
    ...deliveries,
    locateUserData: (...segments) => accounts.getAccountUserDataPath(...segments),
    // Prefers an API model and turns to the command line program when none is usable. The choice
    // is made once per prompt: if `runOneShot` then fails, its error reaches the caller and
    // `askCli` is not tried.
    async askModel(prompt) {
      const { chatModels } = chat()
      return chatModels.findFirstUsableApiModel() ? chatModels.runOneShot(prompt) : askCli(prompt)
    },
    // Asks the engine at the time of the call, because the organisation belongs to the turn that
    // is running.
    getActiveOrgId: () => chat().tarvioEngine.getOrgIdOfTurn(),
    now,
    log: logMain,
  })
  return {
    ...organisation,
    ...deliveries,
    shownOrganisation: new ShownOrganisation({
      ...others,
      ...organisation,
      // Deferred like the other uses of `chat`, so building this object does not touch the engine
      // yet.
      tarvioEngine: () => chat().tarvioEngine,
      file: new JsonRecordFile({
        locate: () => accounts.getAccountTarvioPath('shown-organisation.json'),
        log: (message) => logMain(`[org] shown-organisation.json ${message}`),
      }),
    }),
    accountSubscriptions,
    subscriptionTools: createSubscriptionTools({
      accountSubscriptions,
      // Read when a tool needs it, since the context can differ from one turn to the next.
      getExternalContext: () => chat().tarvioEngine.getExternalContext(),
    }),
  }
}

type OrganisationPages = ServedPages &
  OrganisationServices & {
    agentManager: AgentManager
    tarvioEngine: TarvioEngine
  }

export function serveOrganisationPages(services: OrganisationPages): void {
  const { frame, pageCalls, agentManager } = services
  // Wraps `answer` with the agent manager for the review, subscription and organisation requests.
  // Delivery and composer requests are registered on the plain `pageCalls` and do not pass through
  // this wrapper, so the two must not be swapped unnoticed.
  const answer = answerWhenLoaded(pageCalls.answer, agentManager)
  answerDeliveryRequests(pageCalls.answer, services)
  answerReviewRequests(answer, services)
  answerComposerRequests(pageCalls, { ...services, system: frame.shell.system, log: frame.logMain })
  answerSubscriptionRequests(answer, services.subscriptionTools)
  answerOrganisationRequests(answer, { ...services, log: frame.logMain })
}
