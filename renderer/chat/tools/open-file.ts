import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'

/** In the program that the system has for it. A refusal shows only on the page's console. */
export function openFile(path: string): void {
  const opening = tarvio.openFile(path).then((opened) => {
    if (!opened.ok) throw new Error(`${path} was not opened: ${opened.error}`)
  })
  withoutWaiting(opening)
}
