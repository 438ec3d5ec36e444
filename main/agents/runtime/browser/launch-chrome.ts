import { mkdirSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserContext } from 'playwright-core'
import { findInstalledBrowser } from '../../../../desktop/chromium/installed-browser.ts'
import { readProfileOwner } from '../../../../desktop/chromium/profile-owner.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { startDrivenChrome } from '../../../browser/driven-chrome.ts'
import { isProcessRunning } from '../../../programs/is-process-running.ts'

const WINDOW = { width: 1_180, height: 820 }
const PROFILE_TIMEOUT_MS = 5_000
const CHECK_INTERVAL_MS = 50

type Options = { agentId: string; headless: boolean; profileDir: string }

export async function launchChrome({ agentId, headless, profileDir }: Options): Promise<BrowserContext> {
  const executablePath = findInstalledBrowser()
  if (!executablePath) throw new Error('Google Chrome is not installed. CHROME_PATH can name another place of it.')
  mkdirSync(profileDir, { recursive: true }) // where Chrome can't, it would take the user's own profile
  await waitForProfile(profileDir)
  const { width, height, x, y } = agentBrowserWindowGeometry(agentId)
  const args = [`--window-size=${width},${height}`, `--window-position=${x},${y}`]
  try {
    return await startDrivenChrome({ executablePath, profileDir, headless, args })
  } catch (error) {
    throw new Error(`Google Chrome did not start: ${errorMessage(error)}`)
  }
}

/** After a restart of the app, the Chrome of the one before may still be saving. */
async function waitForProfile(profileDir: string) {
  const owner = readProfileOwner(profileDir)
  const deadline = performance.now() + PROFILE_TIMEOUT_MS
  while (owner && isProcessRunning(owner) && performance.now() < deadline) await delay(CHECK_INTERVAL_MS)
}

/** The windows of several agents lie beside each other, each always at the same place. */
export function agentBrowserWindowGeometry(agentId: string) {
  const hash = hashAgentId(agentId)
  return { ...WINDOW, x: 80 + (hash % 180), y: 90 + (Math.floor(hash / 11) % 140) }
}

function hashAgentId(agentId: string): number {
  let hash = 0
  for (let index = 0; index < agentId.length; index++) hash = (hash * 31 + agentId.charCodeAt(index)) | 0
  return Math.abs(hash)
}
