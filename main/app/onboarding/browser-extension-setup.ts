/** Helps the user to get the app's extension into the own browser. */
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { ExtensionAction, ExtensionReply, ExtensionStatus } from '../../../window-bridge/onboarding.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ChromeExtensionBridge } from '../../browser/extension/chrome-extension-bridge.ts'
import type { BrowserExtensionFiles } from '../../browser/extension/extension-files.ts'
import { outsideAddress } from '../../outside-address.ts'

const EXTENSIONS_PAGE = 'chrome://extensions/'
const WEB_STORE = 'https://chromewebstore.google.com/'
const RECONNECT_TIMEOUT_MS = 15_000

type Dependencies = {
  system: SystemHost
  chromeExtensionBridge: Pick<ChromeExtensionBridge, 'getStatus' | 'restart'>
  browserExtensionFiles: Pick<
    BrowserExtensionFiles,
    'copyExtensionBundle' | 'getExtensionBundleInfo' | 'installNativeHostManifests'
  >
  environment: NodeJS.ProcessEnv
  now: () => number
}

export class BrowserExtensionSetup {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getExtensionStatus(): ExtensionStatus {
    const { chromeExtensionBridge, browserExtensionFiles, now } = this.#dependencies
    const { connected, browserName, extensionVersion, workspaceCount, capabilities } = chromeExtensionBridge.getStatus()
    return {
      connected,
      ...browserExtensionFiles.getExtensionBundleInfo(),
      browserName,
      extensionVersion,
      nativeHostInstalled: true,
      workspaceCount,
      capabilities,
      updatedAt: now(),
    }
  }

  async runChromeExtensionAction(action: ExtensionAction = 'download'): Promise<ExtensionReply> {
    try {
      await this.#run(action)
      return { ok: true, status: this.getExtensionStatus() }
    } catch (error) {
      return { ok: false, error: errorMessage(error) }
    }
  }

  /** Whether the extension came back stands in the status. */
  reconnectChromeExtension(): Promise<ExtensionReply> {
    return this.runChromeExtensionAction('reconnect')
  }

  async #run(action: ExtensionAction) {
    const { system, chromeExtensionBridge, environment } = this.#dependencies
    switch (action) {
      case 'install-native-host':
        this.#installFiles()
        break
      case 'show-bundle-in-finder':
        system.showInFolder(this.#installFiles())
        break
      case 'download':
        system.showInFolder(this.#installFiles())
        await system.openAddress(environment.TARVIO_BROWSER_EXTENSION_URL || outsideAddress(WEB_STORE))
        break
      case 'open-extensions-page':
        await system.openAddress(EXTENSIONS_PAGE)
        break
      case 'reconnect':
        await chromeExtensionBridge.restart(RECONNECT_TIMEOUT_MS)
        break
    }
  }

  #installFiles(): string {
    const folder = this.#dependencies.browserExtensionFiles.copyExtensionBundle()
    this.#dependencies.browserExtensionFiles.installNativeHostManifests()
    return folder
  }
}
