import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import type { AppHost } from '../../desktop/desktop-shell.ts'
import type { DiagnosticsReport } from '../../window-bridge/desktop-services.ts'
import type { TarvioEngine } from '../engine/index.ts'
import { PROFILE_NOTES } from './accounts/account-profile.ts'

const LOG_LINES = 100
/** The log grows for as long as the app is used; its last lines lie well within this. */
const LOG_END_BYTES = 262_144

const isProfileSwitch = (line: string) => Object.values(PROFILE_NOTES).some((note) => line.includes(note))

type Dependencies = { app: AppHost; tarvioEngine: Pick<TarvioEngine, 'getHealth'>; logPath: string }

/** What somebody who helps the user wants to know first. */
export function createDiagnosticsReport({ app, tarvioEngine, logPath }: Dependencies): DiagnosticsReport {
  return {
    health: tarvioEngine.getHealth(),
    logPath,
    recentLogs: readLastLines(logPath),
    platform: process.platform,
    arch: process.arch,
    hostVersion: app.hostVersion,
    nodeVersion: process.versions.node,
    appVersion: app.version,
    transport: 'openai',
  }
}

function readLastLines(path: string): string {
  try {
    const file = openSync(path, 'r')
    try {
      const end = Buffer.alloc(LOG_END_BYTES)
      const start = Math.max(0, fstatSync(file).size - LOG_END_BYTES)
      const length = readSync(file, end, 0, LOG_END_BYTES, start)
      const lines = end.toString('utf8', 0, length).trimEnd().split('\n').slice(-LOG_LINES)
      // All accounts write in one log, and the user has no business with what another did before.
      return lines.slice(Math.max(0, lines.findLastIndex(isProfileSwitch))).join('\n')
    } finally {
      closeSync(file)
    }
  } catch {
    return ''
  }
}
