import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

const MAC_BROWSERS = ['Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Chromium']
const LINUX_BROWSERS = [
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'chromium',
  'chromium-browser',
]

/** A browser of the Chromium family: the one that the user names, else the first that is installed. */
export function findBrowserExecutable(
  { CHROME_PATH, PATH = '' } = process.env,
  platform: NodeJS.Platform = process.platform,
  exists = existsSync,
): string | null {
  const places =
    platform === 'darwin'
      ? MAC_BROWSERS.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`)
      : LINUX_BROWSERS.flatMap((name) =>
          ['/usr/bin', ...PATH.split(delimiter).filter(isAbsolute)].map((folder) => join(folder, name)),
        )
  return CHROME_PATH || (places.find((path) => exists(path)) ?? null)
}
