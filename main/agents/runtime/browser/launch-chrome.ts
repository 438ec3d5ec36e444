import { mkdirSync } from 'node:fs'
import type { BrowserContext } from 'playwright-core'
import { findInstalledBrowser } from '../../../../desktop/chromium/installed-browser.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { startDrivenChrome, waitForProfile } from '../../../browser/driven-chrome.ts'

const WINDOW = { width: 1_180, height: 820 }

type Options = { agentId: string; headless: boolean; profileDir: string }

export async function launchChrome({ agentId, headless, profileDir }: Options): Promise<BrowserContext> {
  const executablePath = findInstalledBrowser()
  if (!executablePath) throw new Error('Google Chrome is not installed. CHROME_PATH can name another place of it.')
  mkdirSync(profileDir, { recursive: true }) // where Chrome can't, it would take the user's own profile
  await waitForProfile(profileDir) // after a restart of the app, the Chrome of the one before may still be saving
  const { width, height, x, y } = agentBrowserWindowGeometry(agentId)
  const args = [`--window-size=${width},${height}`, `--window-position=${x},${y}`]
  try {
    return await startDrivenChrome({ executablePath, profileDir, headless, args })
  } catch (error) {
    throw new Error(`Google Chrome did not start: ${errorMessage(error)}`)
  }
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
