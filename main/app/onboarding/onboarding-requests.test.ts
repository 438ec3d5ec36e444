import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { AppWindow } from '../../../desktop/desktop-shell.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { OnboardingState } from '../../../window-bridge/onboarding.ts'
import { isBootstrapEvent, isStartJobReply } from '../../../window-bridge/onboarding-checks.ts'
import { PageCallRegistry } from '../page-calls.ts'
import { BootstrapJobRunner } from './installs/bootstrap-job-runner.ts'
import { answerOnboardingRequests } from './onboarding-requests.ts'
import { OnboardingStateStore } from './onboarding-state-store.ts'

let folder: string
let ask: (channel: string, ...args: unknown[]) => Promise<unknown>
let pushed: [channel: string, payload: unknown][]
let leadOn: (state: OnboardingState) => void

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-requests-'))
  const registry = new PageCallRegistry()
  ask = (channel, ...args) => registry.request({} as AppWindow, channel, args)
  pushed = []
  leadOn = () => {}
  const common = { deviceFolder: () => folder, now: () => 1_000, log: () => {} }
  const notUsed = {} as never
  answerOnboardingRequests(registry.answer, {
    ...common,
    onboardingStateStore: new OnboardingStateStore(common),
    bootstrapJobRunner: new BootstrapJobRunner({
      ...common,
      platform: 'linux',
      detectors: notUsed,
      programs: notUsed,
      ollamaModels: notUsed,
    }),
    devicePermissions: notUsed,
    browserExtensionSetup: notUsed,
    broadcastToWindows: ((channel: string, payload: unknown) => pushed.push([channel, payload])) as PushToPages,
    onCompleteStep: (state) => leadOn(state),
    onFinish: (state) => leadOn(state),
    onLogoutToOnboarding: (state) => leadOn(state),
  })
})
afterEach(() => rmSync(folder, { recursive: true }))

const stepArguments = [
  { args: ['permissions'], currentStep: 'browser-extension' },
  { args: ['permissions', { nextStep: 'done' }], currentStep: 'done' },
  { args: [{ step: 'nowhere', currentStep: 'permissions', nextStep: 'cli-auth' }], currentStep: 'cli-auth' },
  { args: [{ step: 'permissions' }, { nextStep: 'done' }], currentStep: 'done' },
  { args: ['nowhere'], error: /^Error: onboarding step is required$/ },
  { args: [{ step: 'nowhere' }], error: /^Error: valid onboarding step is required$/ },
]
for (const { args, currentStep, error } of stepArguments) {
  test(`a page completes a step with ${JSON.stringify(args)}`, async () => {
    const reply = ask('onboarding:step:complete', ...args)
    if (error) await assert.rejects(reply, error)
    else assert.partialDeepStrictEqual(await reply, { currentStep })
    const state = await ask('onboarding:get-state')
    const names = ['onboarding:state-changed', 'onboarding:state:changed']
    assert.deepEqual(pushed, error ? [] : names.map((name) => [name, state]))
  })
}

test('a step that is stored counts, even when the overlay does not open', async () => {
  leadOn = () => {
    throw new Error('no browser')
  }
  assert.partialDeepStrictEqual(await ask('onboarding:complete-step', 'done'), { deviceSetupCompleted: true })
  assert.deepEqual(await ask('onboarding:finish'), { ok: false, error: 'no browser' })
  assert.partialDeepStrictEqual(await ask('onboarding:logout-to-onboarding'), { ok: false, authRequired: true })
})

test('a page starts only jobs that exist, and sees a waiting one as queued', async () => {
  assert.deepEqual(await ask('onboarding:start-job', 'install-everything'), { ok: false, error: 'invalid-job-id' })
  assert.deepEqual(await ask('onboarding:start-job', 'auth-codex'), {
    ok: false,
    jobId: 'auth-codex',
    error: 'Unknown onboarding bootstrap job: auth-codex',
  })
  const reply = await ask('onboarding:start-job', 'install-node')
  assert.ok(isStartJobReply(reply))
  assert.partialDeepStrictEqual(reply, { ok: true, job: { status: 'queued', message: 'Waiting for install-homebrew' } })
  assert.ok(pushed.length > 0 && pushed.every(([, event]) => isBootstrapEvent(event)))
  assert.partialDeepStrictEqual(pushed.at(-1)?.[1], { snapshot: { queuedJobIds: ['install-node'], activeJobId: null } })
})
