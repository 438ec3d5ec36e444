import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'

/** Of the source that a coding CLI speaks of, as in "/shop/cart.ts:13" and "/shop/cart.ts#L13". */
const LINE = /(?::\d+(?:[:-]\d+)?|#L\d+(?:-L?\d+)?)$/

/** A page of the web, or a file that an agent has made and names by its place on the disk. */
export function openAddress(address: string): void {
  const isFile = /^~?\//.test(address)
  withoutWaiting(isFile ? tarvio.openFile(decodePath(address.replace(LINE, ''))) : tarvio.openExternal(address))
}

export function decodePath(path: string): string {
  try {
    return decodeURI(path)
  } catch {
    return path
  }
}
