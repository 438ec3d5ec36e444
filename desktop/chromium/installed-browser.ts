/*
 * Lists paths where a browser may be, first the fixed places of the platform and then the folders
 * of the search path, and takes the first that exists. The result is null if there is none.
 */
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/** The Chromium or Chrome to drive: the one the user names, else the first that is installed in a usual place. */
export function findInstalledBrowser(environment = process.env, platform: NodeJS.Platform = process.platform) {
  const named = environment.CHROME_PATH
  const places = [...usualPlaces(environment, platform), ...placesInSearchPath(environment)]
  // A named path is returned without a look at the disk; an empty one counts as not named.
  return named || (places.find((path) => existsSync(path)) ?? null)
}

function placesInSearchPath({ PATH = '' }: NodeJS.ProcessEnv): string[] {
  // Empty and relative entries are dropped. The name outranks the folder: `google-chrome` in the
  // last folder comes before `chromium` in the first.
  const folders = PATH.split(delimiter).filter(isAbsolute)
  return ['google-chrome', 'chromium', 'chrome'].flatMap((name) => folders.map((folder) => join(folder, name)))
}

function usualPlaces(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  switch (platform) {
    case 'darwin':
      return [
        '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
        '/Applications/Google Chrome Canary.app/Contents/MacOS/Google Chrome Canary',
        '/Applications/Chromium.app/Contents/MacOS/Chromium',
      ]
    case 'win32':
      return [
        ...(environment.LOCALAPPDATA ? [join(environment.LOCALAPPDATA, 'Google/Chrome/Application/chrome.exe')] : []),
        'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
        'C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe',
      ]
    case 'linux':
      return [
        '/usr/bin/google-chrome-stable',
        '/usr/bin/google-chrome',
        '/usr/bin/chromium-browser',
        '/usr/bin/chromium',
      ]
    default:
      return []
  }
}
