import type { SystemHost } from '../../desktop/desktop-shell.ts'
import { errorMessage } from '../../window-bridge/result.ts'

export function isHttpUrl(text: string): boolean {
  return /^https?:\/\//i.test(text)
}

/** Anything but a web address is dropped: other schemes start programs, and a page must not do that by a link. */
export async function openInDefaultBrowser(system: SystemHost, url: string, logFailure: (message: string) => void) {
  if (!isHttpUrl(url)) return
  try {
    await system.openAddress(url)
  } catch (error) {
    logFailure(errorMessage(error))
  }
}

/** For the log: the query of a sign-in address holds its one-time codes. */
export function withoutQuery(address: string): string {
  return address.split(/[?#]/, 1)[0]!
}
