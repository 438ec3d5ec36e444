/** The way into the user's own browser. */
import { homedir } from 'node:os'
import type { Frame } from '../app/frame.ts'
import { ChromeExtensionBridge } from '../browser/extension/chrome-extension-bridge.ts'
import { BrowserExtensionFiles } from '../browser/extension/extension-files.ts'
import { answerExtensionRequests } from '../browser/extension/extension-requests.ts'
import type { LocalMethods } from '../local-bridge/local-methods.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = { frame: Frame; localMethods: () => LocalMethods }

export function createExtensionBridgeServices({ frame, localMethods }: Dependencies) {
  const { shell, log } = frame
  const device = { homeFolder: homedir(), platform: process.platform }
  return {
    chromeExtensionBridge: new ChromeExtensionBridge({
      ...device,
      system: shell.system,
      localMethods,
      now: Date.now,
      log: (message) => log('chrome-bridge', message),
    }),
    browserExtensionFiles: new BrowserExtensionFiles({
      ...device,
      app: shell.app,
      log: (message) => log('chrome-install', message),
    }),
  }
}

export function serveExtensionBridgePages(
  services: ServedPages & ReturnType<typeof createExtensionBridgeServices>,
): void {
  answerExtensionRequests({ ...services, answer: services.pageCalls.answer })
}
