import { createBridgeTransport } from './bridge-transport.ts'
import type { PageLink } from './page-link.ts'

/** The object `ebChrome`: the controls of a toolbar page for the embedded browser. No window shows such a page. */
export function createBrowserChromeBridge(link: PageLink) {
  const { message, subscription } = createBridgeTransport(link)
  const onStateUpdate = subscription('eb-chrome:state-update')
  return {
    back: message('eb-chrome:back', 0),
    forward: message('eb-chrome:forward', 0),
    reload: message('eb-chrome:reload', 0),
    hide: message('eb-chrome:hide', 0),
    toggleControl: message('eb-chrome:toggle-control', 0),
    navigate: message('eb-chrome:navigate', 1),
    switchTab: message('eb-chrome:switch-tab', 1),
    closeTab: message('eb-chrome:close-tab', 1),
    /** Lasts as long as the page. */
    onStateUpdate(callback: (state: unknown) => void): void {
      onStateUpdate(callback)
    },
  }
}
