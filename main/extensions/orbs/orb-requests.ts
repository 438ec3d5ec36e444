/*
 * Connects what the app's pages ask about orbs with the objects that do the work: generation, the
 * files of orbs, their storage and the bridge behind their API. Most handlers hand their arguments
 * on and return the result as it comes. Those that install, remove or rewrite an orb also tell the
 * main window, and do so after the change on disk, so that a failed change is not announced.
 * Nothing is remembered here between two requests.
 */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { AnswerRequest, AnswerWindowRequest, ListenToPages } from '../../app/page-calls.ts'
import { toFriendlyErrorMessage } from '../../providers/failure-texts.ts'
import type { OrbGeneration } from './orb-generation.ts'
import type { OrbHost } from './orb-host.ts'
import { parseGeneratedOrb } from './orb-manifest.ts'

type Dependencies = {
  answer: AnswerRequest
  answerWindow: AnswerWindowRequest
  listen: ListenToPages
  orbHost: OrbHost
  orbGeneration: OrbGeneration
  sendToMainWindow: PushToPages
  logError: (message: string, error: unknown) => void
}

export function answerOrbRequests(dependencies: Dependencies): void {
  const { answer, answerWindow, listen, orbHost, orbGeneration, sendToMainWindow, logError } = dependencies
  const { store, storage, bridge } = orbHost

  answer('tarvio:design-orb', (conversation) => orbGeneration.design(conversation))
  answer('tarvio:generate-orb', (conversation, tabId) => orbGeneration.generate(conversation, tabId))
  answer('tarvio:list-orb-orders', () => orbGeneration.listOrders())
  listen('tarvio:end-orb-order', (_from, tabId) => orbGeneration.endOrder(tabId))
  answer('tarvio:list-orbs', () => store.listOrbs())
  answer('tarvio:get-orb-panel', (orbId) => store.readOrbFile(orbId, 'panel.html'))
  answer('tarvio:get-orb-icon', (orbId) => store.readOrbFile(orbId, 'icon.svg'))
  answer('tarvio:read-orb-files', (orbId) => store.readOrbFiles(orbId))
  answer('tarvio:find-free-orb-id', (wanted) => orbHost.findFreeId(wanted))
  answer('tarvio:install-orb', (generated) => {
    // Parsing comes first: when it throws, no file has been written and no message sent.
    const orb = parseGeneratedOrb(generated)
    const installed = store.installOrbFiles(orb)
    sendToMainWindow('tarvio:orb-installed', orb.manifest)
    return installed
  })
  answer('tarvio:uninstall-orb', (orbId) => {
    const removed = orbHost.uninstall(orbId)
    sendToMainWindow('tarvio:orb-uninstalled', orbId)
    return removed
  })
  answer('tarvio:write-orb-file', (orbId, name, text) => {
    // Unknown names take this way too, and the store answers them with "Invalid filename".
    if (name !== 'manifest.json') {
      const written = store.writeOrbFile(orbId, name, text)
      // Where the manifest cannot be read, findOrb gives undefined: the text is written all the
      // same, but no update is sent.
      const manifest = written.success && store.findOrb(orbId)
      if (manifest) sendToMainWindow('tarvio:orb-updated', manifest)
      return written
    }
    try {
      // The parser takes a whole orb, so the new manifest is checked together with the panel and
      // icon on disk, each an empty text if absent. For an orb without a folder, the write below
      // then answers "Orb not found".
      const { 'panel.html': panelHtml = '', 'icon.svg': iconSvg = '' } = store.readOrbFiles(orbId) ?? {}
      const { manifest } = parseGeneratedOrb({ manifest: JSON.parse(text), panelHtml, iconSvg })
      // Stores the text as it was typed, while the window gets the parsed manifest.
      const written = store.writeOrbFile(orbId, name, text)
      if (written.success) sendToMainWindow('tarvio:orb-updated', manifest)
      return written
    } catch (error) {
      logError('IPC write-orb-file manifest', error)
      return { success: false, error: toFriendlyErrorMessage(error, { isGeneration: true }) }
    }
  })

  answerWindow('tarvio:orb-bridge', (from, orbId, namespace, method, params) =>
    bridge.call(from, orbId, namespace, method, params),
  )
  answer('tarvio:orb-storage-get', (orbId, key) => storage.getText(orbId, key))
  answer('tarvio:orb-storage-set', (orbId, key, text) => storage.setText(orbId, key, text))
  listen('tarvio:orb-context-sync', (_from, context) => {
    if (isRecord(context)) orbHost.setContext(context)
  })
}
