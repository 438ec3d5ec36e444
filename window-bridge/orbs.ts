import type { ConnectorState } from './connectors.ts'

export type OrbManifest = { id: string }

export type OrbRequests = {
  'tarvio:list-orbs': () => OrbManifest[]
}

export type OrbMessages = {
  /** What orbs may know of their surroundings. */
  'tarvio:orb-context-sync': [context: { connectors: ConnectorState[]; theme: 'dark' | 'light' }]
}

export type OrbPushes = {
  'tarvio:orb-installed': [manifest: OrbManifest]
  'tarvio:orb-updated': [manifest: OrbManifest]
  'tarvio:orb-uninstalled': [orbId: string]
}
