/*
 * Answers the pages' requests about the extension, handing them on to the bridge. The status also
 * takes the bundle's folder and id from the extension files. One call registers every answer, and
 * no state is kept here.
 */
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { ChromeExtensionBridge } from './chrome-extension-bridge.ts'
import type { BrowserExtensionFiles } from './extension-files.ts'

type Dependencies = {
  answer: AnswerRequest
  chromeExtensionBridge: ChromeExtensionBridge
  browserExtensionFiles: BrowserExtensionFiles
}

export function answerExtensionRequests(dependencies: Dependencies): void {
  const { answer, chromeExtensionBridge: bridge, browserExtensionFiles } = dependencies
  answer('dori:chrome-extension-status', () => {
    const { connected, browserName, extensionVersion, capabilities, workspaceCount } = bridge.getStatus()
    // Copies the extension into place if its folder is missing, so asking for the status can write
    // to the disk.
    const files = browserExtensionFiles.getExtensionBundleInfo()
    return { connected, browserName, extensionVersion, ...files, capabilities, workspaceCount }
  })
  // The pages read only what they know of these.
  answer('dori:chrome-list-tabs', () => bridge.listAllTabs() as never)
  answer('dori:chrome-read-tab', (tabId) => bridge.readTab(tabId) as never)
  answer('dori:chrome-screenshot-tab', (tabId) => bridge.screenshotTab(tabId) as never)
  answer('dori:chrome-reconnect', async () => ({ connected: await bridge.restart() }))
}
