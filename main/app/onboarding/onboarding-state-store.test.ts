import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { OnboardingState } from '../../../window-bridge/onboarding.ts'
import { isOnboardingState } from '../../../window-bridge/onboarding-checks.ts'
import { newOnboardingState } from '../../../window-bridge/onboarding-defaults.ts'
import { OnboardingStateStore } from './onboarding-state-store.ts'

let folder: string
let store: OnboardingStateStore
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-onboarding-'))
  store = new OnboardingStateStore({ deviceFolder: () => folder, now: () => 1_000, log: () => {} })
})
afterEach(() => rmSync(folder, { recursive: true }))

test('the road from the first start to the end survives restarts, and a sign-out begins it anew', () => {
  assert.deepEqual(store.read(), newOnboardingState())
  assert.equal(store.markSignedIn().mode, 'device-setup')
  for (const step of ['welcome', 'permissions', 'browser-extension', 'dependencies', 'cli-auth'] as const) {
    store.completeStep(step)
  }
  assert.partialDeepStrictEqual(store.completeStep('launch-at-login'), { currentStep: 'done', mode: 'device-setup' })
  assert.equal(store.completeStep('done').mode, 'complete')
  assert.deepEqual({ ...store.logoutToOnboarding(), updatedAt: null }, newOnboardingState())
})

const signedIn = { authRequired: false }
const steps: { rule: string; before: Partial<OnboardingState>; change: () => OnboardingState; after: object }[] = [
  {
    rule: 'no page completes the sign-in for the user',
    before: { currentStep: 'permissions', completedSteps: ['welcome'] },
    change: () => store.completeStep('welcome'),
    after: { currentStep: 'welcome', completedSteps: [], authRequired: true },
  },
  {
    rule: 'a step may lead anywhere',
    before: signedIn,
    change: () => store.completeStep('welcome', { nextStep: 'dependencies' }),
    after: { currentStep: 'dependencies', completedSteps: ['welcome'] },
  },
  {
    rule: 'a step is either completed or skipped',
    before: { ...signedIn, completedSteps: ['permissions', 'dependencies'] },
    change: () => store.skipStep('permissions'),
    after: { currentStep: 'browser-extension', completedSteps: ['dependencies'], skippedSteps: ['permissions'] },
  },
  {
    rule: 'a skipped sign-in leaves the user signed out',
    before: {},
    change: () => store.skipStep('welcome'),
    after: { currentStep: 'permissions', authRequired: true, mode: 'first-run' },
  },
]
for (const { rule, before, change, after } of steps) {
  test(rule, () => {
    store.write({ ...newOnboardingState(), ...before })
    change()
    assert.partialDeepStrictEqual(store.read(), after)
  })
}

const jobs = {
  'install-node': { status: 'blocked', progress: 5, label: 7, hint: 'unknown field' },
  'install-everything': { status: 'running' },
  'auth-codex': 'running',
}
const files = [
  { rule: 'a cut-off file', text: '{"authRequired": fal', state: {} },
  { rule: 'a file that holds something else', text: '[1, 2]', state: {} },
  {
    rule: 'a file with unknown words',
    text: JSON.stringify({
      mode: 'complete',
      currentStep: 'nowhere',
      completedSteps: ['permissions', 'nowhere', 'permissions'],
      bootstrapJobs: jobs,
    }),
    state: {
      completedSteps: ['permissions'],
      bootstrapJobs: { 'install-node': { id: 'install-node', status: 'idle', progress: 5 } },
    },
  },
]
for (const { rule, text, state } of files) {
  test(`${rule} still gives a state that the pages accept`, () => {
    writeFileSync(store.getStatePath(), text)
    assert.deepEqual(store.read(), { ...newOnboardingState(), ...state })
    assert.ok(isOnboardingState(store.read()))
  })
}

test('a change that cannot be written fails and leaves the stored state as it was', () => {
  store.markSignedIn()
  const before = readFileSync(store.getStatePath(), 'utf8')
  const broken = new OnboardingStateStore({ deviceFolder: () => store.getStatePath(), now: () => 2, log: () => {} })
  assert.throws(() => broken.finish())
  assert.equal(readFileSync(store.getStatePath(), 'utf8'), before)
  assert.deepEqual(readdirSync(folder), ['onboarding-state.json'])
})

test('the progress of an install is merged into its record', () => {
  store.updateBootstrapJob('install-bun', { status: 'running', progress: 5 })
  const { bootstrapJobs } = store.updateBootstrapJob(' install-bun ', { progress: 40, updatedAt: 7 })
  assert.deepEqual(bootstrapJobs, {
    'install-bun': { id: 'install-bun', status: 'running', progress: 40, updatedAt: 7 },
  })
  assert.throws(() => store.updateBootstrapJob(' ', {}), /bootstrap job id is required/)
})
