/** Starts an installed Chrome that the app drives in its own process, without a server in between. */
import type { BrowserContext } from 'playwright-core'
import { errorMessage } from '../../window-bridge/result.ts'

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
