/**
 * What crosses between the pages and the main process, typed once for both sides. Each subsystem writes its requests,
 * one-way messages and pushes in a file of its own; they are joined here. A channel without a type, which only one side
 * knows, takes and answers `unknown`.
 */
import type { AccountPushes, AccountRequests } from './account.ts'
import type { AgentActivityPushes } from './agent-activity.ts'
import type { AgentCatalogRequests } from './agent-catalog.ts'
import type { AgentEventRequests } from './agent-events.ts'
import type { AgentFileRequests } from './agent-files.ts'
import type { AgentLearningPushes } from './agent-learning.ts'
import type { AgentSkillRequests } from './agent-skills.ts'
import type { AgentPushes, AgentRequests } from './agents.ts'
import type { AutomationTraceRequests } from './automation-traces.ts'
import type { BrowserPushes, BrowserRequests } from './browser.ts'
import type { ChannelFilePushes, ChannelFileRequests } from './channel-files.ts'
import type { ChannelPushes, ChannelRequests } from './channels.ts'
import type { ChatMessages, ChatPushes, ChatRequests } from './chat.ts'
import type { CliSessionRequests } from './cli-sessions.ts'
import type { ComputerUsePushes, ComputerUseRequests } from './computer-use.ts'
import type { ConnectorPushes, ConnectorRequests } from './connectors.ts'
import type { DeliveryPushes, DeliveryRequests } from './delivery-requests.ts'
import type { DesktopServiceRequests } from './desktop-services.ts'
import type { AgentImportPushes, AgentImportRequests } from './github-imports.ts'
import type { ChannelName } from './ipc.ts'
import type { LikeRequests } from './likes.ts'
import type { LocalCliRequests } from './local-clis.ts'
import type { MarketplaceRequests } from './marketplace.ts'
import type { McpServerPushes, McpServerRequests } from './mcp-servers.ts'
import type { MemoryPushes, MemoryRequests } from './memory.ts'
import type { MessagingDaemonPushes, MessagingDaemonRequests } from './messaging-daemon.ts'
import type { OnboardingPushes, OnboardingRequests } from './onboarding.ts'
import type { OrbMessages, OrbPushes, OrbRequests } from './orbs.ts'
import type { OrganisationRequests } from './organisation-requests.ts'
import type { OverlayMessages, OverlayPushes, OverlayRequests } from './overlay.ts'
import type { PromptContextRequests } from './prompt-context.ts'
import type { ProviderPushes, ProviderRequests } from './providers.ts'
import type { ServerModeRequests } from './server-mode.ts'
import type { SignInPushes, SignInRequests } from './sign-in.ts'
import type { SkillPushes, SkillRequests } from './skills.ts'
import type { SopRequests } from './sops.ts'
import type { SubscriptionRequests } from './subscriptions.ts'
import type { SyncPushes, SyncRequests } from './sync.ts'
import type { UpdatePushes, UpdateRequests } from './updates.ts'
import type { UsageRequests } from './usage.ts'

/**
 * Every subsystem's requests joined into one map from channel to function type: the parameters are
 * what a page sends, the result is what the main process answers, written without a promise.
 * `dori:memory-write`, for example, takes a key and a value and answers `{ saved: true; key:
 * string }`. A subsystem's type has to be named here as well as imported. Without that its
 * channels are no keys of this map, and `RequestOn` quietly gives them `unknown` instead of
 * reporting an error.
 */
export type Requests = OverlayRequests &
  AccountRequests &
  AgentRequests &
  AgentEventRequests &
  AgentSkillRequests &
  SopRequests &
  OrganisationRequests &
  DeliveryRequests &
  SubscriptionRequests &
  AgentFileRequests &
  ChannelRequests &
  ChannelFileRequests &
  DesktopServiceRequests &
  SignInRequests &
  OnboardingRequests &
  UpdateRequests &
  SyncRequests &
  LocalCliRequests &
  CliSessionRequests &
  ComputerUseRequests &
  AutomationTraceRequests &
  PromptContextRequests &
  ConnectorRequests &
  McpServerRequests &
  LikeRequests &
  BrowserRequests &
  OrbRequests &
  MemoryRequests &
  MessagingDaemonRequests &
  ProviderRequests &
  UsageRequests &
  ChatRequests &
  SkillRequests &
  MarketplaceRequests &
  AgentCatalogRequests &
  AgentImportRequests &
  ServerModeRequests
/**
 * One-way messages have a map of their own because nothing answers them. A subsystem without such
 * messages does not appear, so this list is much shorter than that of the requests.
 */
export type Messages = OverlayMessages & OrbMessages & ChatMessages
/**
 * Pushes map a channel to the tuple of its event's arguments, not to a function.
 * `sync:push-memory` carries one record, and `external-channel-updated` has the empty tuple, so it
 * tells the pages that something changed and carries no data.
 */
export type Pushes = OverlayPushes &
  AccountPushes &
  SignInPushes &
  OnboardingPushes &
  UpdatePushes &
  SyncPushes &
  AgentPushes &
  AgentActivityPushes &
  AgentLearningPushes &
  DeliveryPushes &
  ChannelPushes &
  ChannelFilePushes &
  BrowserPushes &
  ComputerUsePushes &
  OrbPushes &
  ConnectorPushes &
  McpServerPushes &
  SkillPushes &
  AgentImportPushes &
  MemoryPushes &
  MessagingDaemonPushes &
  ProviderPushes &
  ChatPushes

/**
 * The fallback for requests must be a function type like the entries of `Requests`, so that code
 * can take parameters and result from either in the same way.
 */
type UntypedCall = (...args: unknown[]) => unknown

/**
 * Looks the channel up in the joined map: `tarvio:memory-lint` gives `() => MemoryLintReport`.
 * Given a union of channels, the condition is applied to each member, and the result is the union
 * of their types.
 */
export type RequestOn<Channel extends ChannelName> = Channel extends keyof Requests ? Requests[Channel] : UntypedCall
/**
 * The fallback is a list of arguments, not a function, since a message has no answer to describe.
 */
export type MessageOn<Channel extends ChannelName> = Channel extends keyof Messages ? Messages[Channel] : unknown[]
/**
 * `PushToPages` spreads this type as its rest parameter, so it must be an array or tuple in both
 * branches. A typed channel is thereby checked for the number and types of its arguments, while an
 * untyped one accepts whatever is passed.
 */
export type PushOn<Channel extends ChannelName> = Channel extends keyof Pushes ? Pushes[Channel] : unknown[]

/** Sends an event to the pages: to every open window, or to the overlay alone. */
export type PushToPages = <Channel extends ChannelName>(channel: Channel, ...args: PushOn<Channel>) => void
