/** The ways by which the user reaches Tarvio from a phone or a team chat. */
import type { CliDispatcher } from '../app/cli-dispatcher.ts'
import type { TarvioEngine } from '../engine/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface ExternalBridgeServer {
  start(options: { token: string; engine: TarvioEngine; cliDispatcher: CliDispatcher }): Promise<void>
}

export interface MessagingDaemon {
  ensureDaemon(reason: string): Promise<{ ok: boolean; error?: string }>
  startDaemonSupervisor(): void
  reconnectAllConnectors(): Promise<void>
  stopDaemonForProfileSwitch(reason: string): Promise<void>
  restartDaemonAfterProfileSwitch(reason: string): void
}

export function createMessagingServices() {
  return {
    externalBridgeServer: notBuiltYet<ExternalBridgeServer>('externalBridgeServer'),
    messagingDaemon: notBuiltYet<MessagingDaemon>('messagingDaemon'),
  }
}
