/** The file by which the browser's extension learns where the running app listens. It is the same for all accounts. */
import { join } from 'node:path'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

export type BridgeConfig = { port: number; token: string; pid?: number; updatedAt?: number }

export function getChromeExtensionDir(homeFolder: string): string {
  return join(homeFolder, '.tarvio/chrome-extension')
}

export function getBridgeConfigPath(homeFolder: string): string {
  return join(getChromeExtensionDir(homeFolder), 'bridge-config.json')
}

/** Only the user may read it: whoever knows the token can command the app. */
export function writeBridgeConfig(homeFolder: string, config: Required<BridgeConfig>): void {
  writeFileAtomically(getBridgeConfigPath(homeFolder), JSON.stringify(config, null, 2), 0o600)
}

/** null also for the file of an app that was killed. */
export function readBridgeConfig(homeFolder: string, log: (message: string) => void): BridgeConfig | null {
  const file = readJsonFile(getBridgeConfigPath(homeFolder))
  if (!file.ok || !isRecord(file.value)) return null
  const { port, token, pid, updatedAt } = file.value
  if (!isNumber(port) || !isText(token)) return null
  if (isNumber(pid) && !isAlive(pid)) {
    log(`bridge config stale — PID ${pid} is dead`)
    return null
  }
  return { port, token, ...(isNumber(pid) && { pid }), ...(isNumber(updatedAt) && { updatedAt }) }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
