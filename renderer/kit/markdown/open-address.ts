import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'

/** A page of the web, or a file that an agent has made and names by its place on the disk. */
export function openAddress(address: string): void {
  withoutWaiting(/^~?\//.test(address) ? tarvio.openFile(decodePath(address)) : tarvio.openExternal(address))
}

export function decodePath(path: string): string {
  try {
    return decodeURI(path)
  } catch {
    return path
  }
}
