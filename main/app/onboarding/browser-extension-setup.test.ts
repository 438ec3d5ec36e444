import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { FakeSystem } from '../../../test/fakes/desktop-shell.ts'
import type { ExtensionAction } from '../../../window-bridge/onboarding.ts'
import { BrowserExtensionSetup } from './browser-extension-setup.ts'

const STORE = 'https://store.example/tarvio'

let system: FakeSystem
let steps: string[]
let setup: BrowserExtensionSetup
beforeEach(() => {
  system = new FakeSystem()
  steps = []
  const status = {
    browserName: 'Chrome',
    extensionVersion: '1.0',
    extensionId: 'abc',
    workspaceCount: 0,
    capabilities: [],
    connectedSince: 0,
    disconnectCount: 0,
    lastDisconnectAt: 0,
    lastCommandLatencyMs: -1,
  }
  setup = new BrowserExtensionSetup({
    system,
    environment: { TARVIO_BROWSER_EXTENSION_URL: STORE },
    chromeExtensionBridge: {
      getStatus: () => ({ connected: steps.includes('restart'), ...status }),
      async restart() {
        steps.push('restart')
        return true
      },
    },
    browserExtensionFiles: {
      copyExtensionBundle() {
        steps.push('copy')
        return '/extension'
      },
      installNativeHostManifests: () => void steps.push('manifests'),
      getExtensionBundleInfo: () => ({ bundlePath: '/extension', extensionId: 'abc' }),
    },
    now: () => 1,
  })
})

const actions: { action?: ExtensionAction; does: string[]; opens: string[] }[] = [
  { does: ['copy', 'manifests'], opens: ['/extension', STORE] },
  { action: 'show-bundle-in-finder', does: ['copy', 'manifests'], opens: ['/extension'] },
  { action: 'install-native-host', does: ['copy', 'manifests'], opens: [] },
  { action: 'open-extensions-page', does: [], opens: ['chrome://extensions/'] },
  { action: 'reconnect', does: ['restart'], opens: [] },
]
for (const { action, does, opens } of actions) {
  test(`the wizard's button to ${action ?? 'get the extension'} does its work and answers the new status`, async () => {
    const status = { connected: action === 'reconnect', bundlePath: '/extension', extensionId: 'abc' }
    assert.partialDeepStrictEqual(await setup.runChromeExtensionAction(action), { ok: true, status })
    assert.deepEqual([steps, system.handedOver], [does, opens])
  })
}

test('an action that fails says why', async () => {
  system.openAddressError = new Error('no browser')
  assert.deepEqual(await setup.runChromeExtensionAction('download'), { ok: false, error: 'no browser' })
})
