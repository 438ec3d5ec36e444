import { join } from 'node:path'

/**
 * The folder for the app's data as the environment names it: the mounted account's in a program that the app started, the
 * device's otherwise.
 */
export function resolveUserDataPath(
  environment: NodeJS.ProcessEnv,
  applicationName = 'Tarvio',
  platform = process.platform,
) {
  const { TARVIO_USER_DATA_PATH, HOME = '', APPDATA = '', XDG_CONFIG_HOME } = environment
  if (TARVIO_USER_DATA_PATH?.trim()) return TARVIO_USER_DATA_PATH
  if (platform === 'darwin') return join(HOME, 'Library', 'Application Support', applicationName)
  if (platform === 'win32') return join(APPDATA, applicationName)
  return join(XDG_CONFIG_HOME || join(HOME, '.config'), applicationName)
}
