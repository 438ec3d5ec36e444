/** Starts an installed Chrome that the app drives in its own process, without a server in between. */
import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserContext } from 'playwright-core'
import { readProfileOwner } from '../../desktop/chromium/profile-owner.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isProcessRunning } from '../programs/is-process-running.ts'

const PROFILE_TIMEOUT_MS = 5_000
const CHECK_INTERVAL_MS = 50

type Options = { executablePath: string; profileDir: string; headless: boolean; args: string[] }

export async function startDrivenChrome({ profileDir, ...options }: Options): Promise<BrowserContext> {
  const { chromium } = await import('playwright-core') // only few need it, and it takes a while to load
  try {
    return await chromium.launchPersistentContext(profileDir, {
      ...options,
      viewport: null,
      chromiumSandbox: process.getuid?.() !== 0, // it refuses to run as root
      handleSIGINT: false, // the app ends in an order of its own
      handleSIGTERM: false,
      handleSIGHUP: false,
    })
  } catch (error) {
    const [reason] = errorMessage(error).split('\n', 1) // all its flags follow
    throw new Error(reason!.replace(/^browserType\.\w+: /, ''))
  } finally {
    // Playwright would kill Chrome at the end of the app, and the latest sign-in with it. Left alone, Chrome sees that the app
    // is gone, saves everything and ends.
    for (const listener of process.listeners('exit')) {
      if (listener.name === 'exitHandler') process.off('exit', listener)
    }
  }
}

/** A Chrome that ends goes on writing there for a moment, also after it has given its lock back. */
export async function waitForProfile(profileDir: string, owner = readProfileOwner(profileDir)): Promise<void> {
  const deadline = performance.now() + PROFILE_TIMEOUT_MS
  while (owner && isProcessRunning(owner) && performance.now() < deadline) await delay(CHECK_INTERVAL_MS)
}
