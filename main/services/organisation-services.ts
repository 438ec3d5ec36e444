/** The organisation in which the agents work, and the deliveries that pass through it. */
import type { AgentDeliveries, DeliveryThreads, OrgChart } from '../agents/manager/organisation.ts'
import type { DeliveryTexts, ReviewChain, ReviewedDeliveries } from '../agents/runtime/run/reviews.ts'
import type { Frame } from '../app/frame.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { ChartServices } from '../organisation/chart-services.ts'
import { createOrganisation } from '../organisation/create-organisation.ts'

export interface DeliveryStore extends ReviewedDeliveries {
  resetForCurrentProfile(): void
  /** Throws for ids that lead out of the attachments' folder. */
  attachmentFilePath(ownerId: string, attachmentId: string, thumbnail: boolean): string
}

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

type Dependencies = Pick<ChartServices, 'agentManager' | 'channelSeeder'> & { frame: Frame }

export function createOrganisationServices({ frame, ...others }: Dependencies) {
  const { accounts, logMain } = frame
  return {
    ...createOrganisation({
      ...others,
      locate: (folder) => accounts.getAccountTarvioPath(...(folder ? [folder] : [])),
      now: Date.now,
      log: logMain,
    }),
    agentDeliveries: notBuiltYet<AgentDeliveries>('agentDeliveries'),
    deliveryThreads: notBuiltYet<DeliveryThreads>('deliveryThreads'),
    orgChart: notBuiltYet<OrgChart>('orgChart'),
    deliveryStore: notBuiltYet<DeliveryStore>('deliveryStore'),
    deliveryTexts: notBuiltYet<DeliveryTexts>('deliveryTexts'),
    reviewChain: notBuiltYet<ReviewChain>('reviewChain'),
    subscriptionTools: notBuiltYet<SubscriptionTools>('subscriptionTools'),
    localBridgeMethods: notBuiltYet<LocalBridgeMethods>('localBridgeMethods'),
  }
}
