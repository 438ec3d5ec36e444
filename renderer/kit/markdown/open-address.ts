import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'

/** A page of the web, or a picture, recording or film that an agent has made and names by its place on the disk. */
export function openAddress(address: string): void {
  withoutWaiting(address.startsWith('/') ? tarvio.openFile(decodePath(address)) : tarvio.openExternal(address))
}

export function decodePath(path: string): string {
  try {
    return decodeURI(path)
  } catch {
    return path
  }
}
