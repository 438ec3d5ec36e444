/** The organisation in which the agents work, and the deliveries that pass through it. */
import type { Frame } from '../app/frame.ts'
import { answerComposerRequests } from '../deliveries/attachments/composer-requests.ts'
import { createDeliveries, type DeliverySurroundings } from '../deliveries/create-deliveries.ts'
import { answerDeliveryRequests } from '../deliveries/delivery-requests.ts'
import type { DeliverySubscriptions } from '../deliveries/output-routing.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { OrganisationMemories } from '../memory/index.ts'
import { isBuilt, notBuiltYet } from '../not-built-yet.ts'
import type { ChartServices } from '../organisation/chart-services.ts'
import { createOrganisation } from '../organisation/create-organisation.ts'
import { answerOrganisationRequests } from '../organisation/organisation-requests.ts'
import type { ServedPages } from './served-pages.ts'

export interface SubscriptionTools {
  initSubscriptionService(reason: string): Promise<void>
  subscriptionCreateTool(args: Record<string, unknown>): Promise<object>
  subscriptionListTool(args: Record<string, unknown>): { agentId: string }[]
  subscriptionCancelTool(args: Record<string, unknown>): object
}

export interface LocalBridgeMethods {
  names(): string[]
  registerLocalBridgeMethods(): void
}

export type OrganisationServices = ReturnType<typeof createOrganisationServices>

type Dependencies = Pick<ChartServices, 'channelSeeder'> &
  Pick<DeliverySurroundings, 'agentManager' | 'channels' | 'broadcastToWindows'> & { frame: Frame }

export function createOrganisationServices({ frame, ...others }: Dependencies) {
  const { accounts, logMain } = frame
  const now = Date.now
  const organisation = createOrganisation({
    ...others,
    locate: (folder) => accounts.getAccountTarvioPath(...(folder ? [folder] : [])),
    now,
    log: logMain,
  })
  const deliverySubscriptions = notBuiltYet<DeliverySubscriptions>('deliverySubscriptions')
  return {
    ...organisation,
    ...createDeliveries({
      ...others,
      ...organisation,
      locateFile: () => accounts.getAccountTarvioPath('deliveries.jsonl'),
      locateAgentsFolder: () => accounts.getAccountTarvioPath('agents'),
      locateAttachmentsFolder: () => accounts.getAccountUserDataPath('deliveries', 'attachments'),
      subscriptions: () => (isBuilt(deliverySubscriptions) ? deliverySubscriptions : null),
      now,
      log: frame.log,
    }),
    deliverySubscriptions,
    subscriptionTools: notBuiltYet<SubscriptionTools>('subscriptionTools'),
    localBridgeMethods: notBuiltYet<LocalBridgeMethods>('localBridgeMethods'),
  }
}

type OrganisationPages = ServedPages &
  OrganisationServices & { tarvioEngine: TarvioEngine; organisationMemories: OrganisationMemories }

export function serveOrganisationPages(services: OrganisationPages): void {
  const { frame, pageCalls } = services
  answerDeliveryRequests(pageCalls.answer, services)
  answerComposerRequests(pageCalls, { ...services, system: frame.shell.system, log: frame.logMain })
  answerOrganisationRequests(pageCalls.answer, { ...services, log: frame.logMain })
}
