/*
 * Assembles the page's whole bridge out of one group of methods per subject. It makes a single
 * transport from the link and passes it to each group, which picks the kinds of request and
 * subscription it needs and returns an object of ready methods. These are spread into one flat
 * object, so a page calls `tarvio.appVersion()` without knowing the group. Creating the bridge
 * already has an effect: the sign-in group starts to listen for callbacks at once.
 */
import { createAccountBridge } from './account-bridge.ts'
import { createAgentFilesBridge } from './agent-files-bridge.ts'
import { createAgentSkillsBridge } from './agent-skills-bridge.ts'
import { createAgentsBridge } from './agents-bridge.ts'
import { createBridgeTransport } from './bridge-transport.ts'
import { createBrowserBridge } from './browser-bridge.ts'
import { createChannelsBridge } from './channels-bridge.ts'
import { createChatBridge } from './chat-bridge.ts'
import { createComputerUseBridge } from './computer-use-bridge.ts'
import { createConnectorsBridge } from './connectors-bridge.ts'
import { createDeliveriesBridge } from './deliveries-bridge.ts'
import { createDesktopServicesBridge } from './desktop-services-bridge.ts'
import { createLocalClisBridge } from './local-clis-bridge.ts'
import { createMarketplaceBridge } from './marketplace-bridge.ts'
import { createMemoryBridge } from './memory-bridge.ts'
import { createModelsBridge } from './models-bridge.ts'
import { createOnboardingBridge } from './onboarding-bridge.ts'
import { createOrbsBridge } from './orbs-bridge.ts'
import { createOrganisationBridge } from './organisation-bridge.ts'
import { createOverlayBridge } from './overlay-bridge.ts'
import type { PageLink } from './page-link.ts'
import { createServerModeBridge } from './server-mode-bridge.ts'
import { createSignInBridge } from './sign-in-bridge.ts'
import { createSyncBridge } from './sync-bridge.ts'
import { createUpdatesBridge } from './updates-bridge.ts'

/**
 * Derived from the function, so a method added to a group appears in the pages' type by itself.
 */
export type TarvioBridge = ReturnType<typeof createTarvioBridge>

/** The object `tarvio` of a page: all that it can ask of the main process and hear from it. */
export function createTarvioBridge(link: PageLink) {
  const transport = createBridgeTransport(link)
  // Names must be unique across the groups. Where two share one, the later spread replaces the
  // earlier without an error, and this goes for `platform` too. The spread is shallow: a second
  // group with an `auth` object would replace the sign-in group's entire `auth`, not add to it.
  return {
    platform: link.platform,
    ...createChatBridge(transport),
    ...createModelsBridge(transport),
    ...createAccountBridge(transport),
    ...createSignInBridge(transport),
    ...createOnboardingBridge(transport),
    ...createOverlayBridge(transport),
    ...createDesktopServicesBridge(transport),
    ...createUpdatesBridge(transport),
    ...createConnectorsBridge(transport),
    ...createChannelsBridge(transport),
    ...createAgentsBridge(transport),
    ...createAgentSkillsBridge(transport),
    ...createAgentFilesBridge(transport),
    ...createOrganisationBridge(transport),
    ...createDeliveriesBridge(transport),
    ...createMemoryBridge(transport),
    ...createComputerUseBridge(transport),
    ...createBrowserBridge(transport),
    ...createLocalClisBridge(transport),
    ...createMarketplaceBridge(transport),
    ...createOrbsBridge(transport),
    ...createServerModeBridge(transport),
    ...createSyncBridge(transport),
  }
}
