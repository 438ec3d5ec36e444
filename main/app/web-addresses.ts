import type { SystemHost } from '../../desktop/desktop-shell.ts'
import { errorMessage } from '../../window-bridge/result.ts'

export function isHttpUrl(text: string): boolean {
  return /^https?:\/\//i.test(text)
}

/**
 * Answers whether the address was handed over. Anything but a web address is dropped: other schemes start programs, and a
 * page must not do that by a link.
 */
export async function openInDefaultBrowser(
  system: Pick<SystemHost, 'openAddress'>,
  url: string,
  logFailure: (message: string) => void,
): Promise<boolean> {
  if (!isHttpUrl(url)) return false
  try {
    await system.openAddress(url)
    return true
  } catch (error) {
    logFailure(errorMessage(error))
    return false
  }
}

/** For the log: the query of a sign-in address holds its one-time codes. */
export function withoutQuery(address: string): string {
  return address.split(/[?#]/, 1)[0]!
}
