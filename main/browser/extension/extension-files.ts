/** Puts the extension where the user can load it, and tells the browsers how it reaches the app. */
import { createHash } from 'node:crypto'
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { getChromeExtensionDir } from './bridge-config.ts'

export const NATIVE_HOST_NAME = 'com.tarvio.browser'
const NATIVE_HOST_DESCRIPTION = 'Tarvio Browser Bridge'
const EXTENSION_FOLDER = 'chrome-extension/tarvio-browser'

const MAC = 'Library/Application Support'
const HOST_DIRS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    `${MAC}/Google/Chrome`,
    `${MAC}/BraveSoftware/Brave-Browser`,
    `${MAC}/Microsoft Edge`,
    `${MAC}/Arc/User Data`,
    `${MAC}/Chromium`,
  ],
  linux: ['.config/google-chrome', '.config/BraveSoftware/Brave-Browser', '.config/microsoft-edge', '.config/chromium'],
}

type Dependencies = {
  app: Pick<AppHost, 'resourcesFolder' | 'userDataFolder' | 'selfCommand'>
  homeFolder: string
  platform: NodeJS.Platform
  log: (message: string) => void
}

export class BrowserExtensionFiles {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers the folder that holds the extension. */
  copyExtensionBundle(): string {
    const target = this.#bundlePath()
    mkdirSync(target, { recursive: true })
    cpSync(this.#source(), target, { recursive: true })
    return target
  }

  /** Copies the extension only when it is not there yet. */
  getExtensionBundleInfo(): { bundlePath: string; extensionId: string } {
    const bundlePath = this.#bundlePath()
    if (!existsSync(bundlePath)) this.copyExtensionBundle()
    return { bundlePath, extensionId: this.#extensionId() }
  }

  /** The browsers start the app by this, for our extension alone. */
  installNativeHostManifests(): void {
    const { homeFolder, log } = this.#dependencies
    const folders = this.listNativeHostDirs()
    if (folders.length === 0) return
    const manifest = {
      name: NATIVE_HOST_NAME,
      description: NATIVE_HOST_DESCRIPTION,
      path: this.#writeLauncher(),
      type: 'stdio',
      allowed_origins: [`chrome-extension://${this.#extensionId()}/`],
    }
    for (const folder of folders) {
      try {
        const path = join(homeFolder, folder, `${NATIVE_HOST_NAME}.json`)
        writeFileAtomically(path, JSON.stringify(manifest, null, 2))
      } catch (error) {
        log(`failed to install manifest in ${join(homeFolder, folder)}: ${errorMessage(error)}`)
      }
    }
  }

  /** Below the home folder. */
  listNativeHostDirs(): string[] {
    return (HOST_DIRS[this.#dependencies.platform] ?? []).map((browser) => `${browser}/NativeMessagingHosts`)
  }

  #writeLauncher(): string {
    const { app, homeFolder } = this.#dependencies
    const path = join(getChromeExtensionDir(homeFolder), 'chrome-native-host')
    const { command, args, env } = app.selfCommand(['--chrome-native-host'])
    const settings = Object.entries(env).map(([name, value]) => `${name}=${quoted(value)}`)
    const words = [...(settings.length > 0 ? ['env', ...settings] : []), ...[command, ...args].map(quoted)]
    writeFileAtomically(path, `#!/bin/sh\nexec ${words.join(' ')}\n`, 0o755)
    chmodSync(path, 0o755) // the user's own mask may have taken some of it
    return path
  }

  #source() {
    return join(this.#dependencies.app.resourcesFolder, EXTENSION_FOLDER)
  }

  #bundlePath() {
    return join(this.#dependencies.app.userDataFolder, EXTENSION_FOLDER)
  }

  /** From the key in the extension itself, so that the two can never differ. */
  #extensionId(): string {
    const { key } = JSON.parse(readFileSync(join(this.#source(), 'manifest.json'), 'utf8'))
    return extensionIdFromKey(key)
  }
}

/** As the browsers do it: half a byte for each letter from a to p. */
export function extensionIdFromKey(key: string): string {
  const digest = createHash('sha256').update(Buffer.from(key, 'base64')).digest('hex').slice(0, 32)
  return digest.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)))
}

function quoted(text: string): string {
  return `"${text.replace(/["$`\\]/g, '\\$&')}"`
}
