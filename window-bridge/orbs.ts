/** Orbs: small apps that a model writes, which run in a panel of the overlay. */
import type { ConnectorState } from './connectors.ts'

export type OrbTool = { name: string; description: string; parameters: object }

export type OrbManifest = {
  /** Names its folder too. */
  id: string
  name: string
  version: string
  description: string
  author: string
  icon: string
  category: string
  panel: { file: string; width?: number; height?: number }
  tools: OrbTool[]
  settings: { fields?: unknown }
  /** What it may use of the app, by its names in the manifest. What is missing is refused. */
  permissions: Record<string, unknown>
}

/** As a model writes it, or as it was read from that. */
export type GeneratedOrb = {
  manifest: OrbManifest
  panelHtml?: string
  panel_html?: string
  iconSvg?: string
  icon_svg?: string
}

export type ChatMessage = { role: 'user' | 'assistant'; content: string }

/** A tab waits for an orb that a model writes, or has written. */
export type OrbOrder = { tabId: string; conversation: ChatMessage[] }

export type OrbRequests = {
  'tarvio:design-orb': (conversation: ChatMessage[]) => string
  /** Asked the same again, a tab gets the same orb for as long as its order is open. */
  'tarvio:generate-orb': (conversation: ChatMessage[], tabId: string) => GeneratedOrb
  'tarvio:list-orb-orders': () => OrbOrder[]
  /** The wanted id, or one with a number behind it where an orb has it, or had it and left something. */
  'tarvio:find-free-orb-id': (wanted: string) => string
  'tarvio:install-orb': (orb: GeneratedOrb) => { success: true; orbId: string; folder: string }
  'tarvio:uninstall-orb': (orbId: string) => { success: true }
  'tarvio:list-orbs': () => OrbManifest[]
  'tarvio:get-orb-panel': (orbId: string) => string | null
  'tarvio:get-orb-icon': (orbId: string) => string | null
  /** By their names. */
  'tarvio:read-orb-files': (orbId: string) => Record<string, string> | null
  'tarvio:write-orb-file': (
    orbId: string,
    name: string,
    text: string,
  ) => { success: true } | { success: false; error: string }
  /** What a running orb asks of the app. A long list of rows is answered as the bytes of its JSON. */
  'tarvio:orb-bridge': (orbId: string, namespace: string, method: string, params: Record<string, unknown>) => unknown
  'tarvio:orb-storage-get': (orbId: string, key: string) => string | null
  'tarvio:orb-storage-set': (orbId: string, key: string, text: string) => { success: true }
}

export type OrbMessages = {
  /** What orbs may know of their surroundings. */
  'tarvio:orb-context-sync': [context: { connectors: ConnectorState[]; theme: 'dark' | 'light' }]
  /** The orb was installed or refused, or its tab has nothing to do with it any more. */
  'tarvio:end-orb-order': [tabId: string]
}

export type OrbPushes = {
  'tarvio:orb-installed': [manifest: OrbManifest]
  'tarvio:orb-updated': [manifest: OrbManifest]
  'tarvio:orb-uninstalled': [orbId: string]
  'tarvio:orb-tool-call': [call: { orbId: string; toolCallId: string; toolName: string; args: object }]
}
