/*
 * Runs in both worlds of a document and lets `pageSetup` decide what starts there: the bridge only
 * in a top document of the app's origin, the key handling in every host world, frames included.
 */
import { keepBrowserKeysAway } from './browser-keys.ts'
import { startHostWorld } from './host-world.ts'
import type { PageSetup } from './page-setup.ts'
import { startPageWorld } from './page-world.ts'

/** Defined by the app around this script. */
declare const pageSetup: PageSetup

if (window === top && location.origin === pageSetup.origin) {
  if (pageSetup.world === 'host') startHostWorld(pageSetup)
  else startPageWorld(pageSetup)
}
if (pageSetup.world === 'host') {
  keepBrowserKeysAway(pageSetup.platform)
  if (window !== top) addEventListener('contextmenu', (event) => event.preventDefault())
}
