/** Frees tabs that still look busy although the main chat engine has ended their run. */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { isServedByCli } from './session/cli-routes.ts'
import type { SessionStore } from './session-store.ts'
import { isBusy, type SessionTab } from './session-tab.ts'

const HEALTH_POLL_INTERVAL_MS = 1500

/** Returns the function that ends it. It costs nothing while no such tab is busy. */
export function followTabHealth(tarvio: Pick<TarvioBridge, 'tabHealth'>, store: SessionStore): () => void {
  async function check() {
    const asked = store.getState().tabs.filter(isServedByEngine)
    if (!asked.some(({ activeRequestId }) => activeRequestId)) return
    const report = await tarvio.tabHealth().catch(() => undefined) // the next round asks again
    for (const { tabId, status, alive } of report?.tabs ?? []) {
      const before = asked.find(({ id }) => id === tabId)
      const tab = store.getState().tabs.find(({ id }) => id === tabId)
      // A run that began since the question is not in the answer.
      if (alive || !tab || !isServedByEngine(tab) || tab.activeRequestId !== before?.activeRequestId) continue
      store.getState().endLostRun(tabId, status === 'failed' ? 'failed' : 'completed')
    }
  }
  const timer = setInterval(check, HEALTH_POLL_INTERVAL_MS)
  return () => clearInterval(timer)
}

/** A prompt that is still being put together has no request yet, and the engine knows nothing of it. */
function isServedByEngine(tab: SessionTab): boolean {
  const isPreparing = tab.status === 'connecting' && !tab.activeRequestId
  return isBusy(tab) && !isPreparing && !isServedByCli(tab)
}
