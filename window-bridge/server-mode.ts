import type { Result } from './result.ts'

/** The computer stays awake for the messaging bridges, also with its lid closed. */
export type ServerModeStatus = {
  enabled: boolean
  onAcPower: boolean
  /** The system's power settings are those of server mode. */
  pmsetMatchesEnabled: boolean
  enabledAt: number | null
}

export type ServerModeRequests = {
  'tarvio:server-mode-get-status': () => ServerModeStatus
  'tarvio:server-mode-enable': () => Result
  'tarvio:server-mode-disable': () => Result
}
