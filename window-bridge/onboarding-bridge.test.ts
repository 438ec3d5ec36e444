/*
 * Tests the onboarding group of the page bridge against a fake link that answers requests, records
 * what was sent and pushes events. The cases cover both directions: malformed replies and events
 * must not reach the wizard, and unknown arguments must not reach the main process.
 */
import assert from 'node:assert/strict'
import test, { beforeEach, mock } from 'node:test'
import { FakePageLink } from '../test/fakes/page-link.ts'
import type { OnboardingStep } from './onboarding.ts'
import { newOnboardingState, unknownPermissions } from './onboarding-defaults.ts'
import { createTarvioBridge, type TarvioBridge } from './tarvio-bridge.ts'

mock.method(console, 'warn', () => {})

/**
 * Both are made anew before each test, so `link.sent` holds only the requests of the running test.
 */
let link: FakePageLink
let onboarding: TarvioBridge['onboarding']
beforeEach(() => {
  link = new FakePageLink()
  onboarding = createTarvioBridge(link).onboarding
})

/**
 * The step differs from the fallback's `welcome`, so the step alone tells whether a reply was
 * accepted or replaced.
 */
const stored = { ...newOnboardingState(), currentStep: 'dependencies', authRequired: false, mode: 'device-setup' }
const job = { id: 'install-node', status: 'running', progress: 5 }
/**
 * Takes `updatedAt` out by destructuring; the rest is a state that lacks just this field.
 */
const { updatedAt: _, ...withoutTime } = stored

const states = [
  { reply: stored, step: 'dependencies', rule: 'a state without permissions is whole' },
  { reply: { ...stored, bootstrapJobs: { 'install-node': job } }, step: 'dependencies', rule: 'so is one with a job' },
  { reply: withoutTime, step: 'welcome', rule: 'a state must say when it was written, even if never' },
  {
    reply: { ...stored, bootstrapJobs: { 'install-node': { ...job, status: 'done' } } },
    step: 'welcome',
    rule: 'a job status that the wizard does not know makes the whole state unknown',
  },
]
for (const { reply, step, rule } of states) {
  test(rule, async () => {
    link.answer('onboarding:get-state', () => reply)
    assert.equal((await onboarding.getState()).currentStep, step)
  })
}

// The first call loses both of its options and sends the step alone. The second keeps `nextStep`
// and drops `more`. The third has an unknown step and sends nothing, so two requests remain.
test('only known options of a step cross', async () => {
  const done = { nextStep: 'done' as const }
  await onboarding.completeStep('welcome', { nextStep: 'nowhere' as OnboardingStep, metadata: [] as never })
  await onboarding.completeStep('welcome', { ...done, more: true } as typeof done)
  await onboarding.completeStep('nowhere' as OnboardingStep)
  assert.deepEqual(link.sent, [
    ['onboarding:complete-step', 'welcome'],
    ['onboarding:complete-step', 'welcome', done],
  ])
})

test('unknown jobs, permissions and actions are refused without a request', async () => {
  const refused = [
    await onboarding.startJob('install-everything' as never),
    await onboarding.openPermissionSettings('microphone' as never),
    await onboarding.openChromeExtensionSetup('remove' as never),
  ]
  // An accepted reply would show up as `false` in this list instead of an error name.
  assert.deepEqual(
    refused.map((reply) => !reply.ok && reply.error),
    ['invalid-job-id', 'invalid-permission-kind', 'invalid-extension-action'],
  )
  assert.deepEqual(link.sent, [])
})

// The reply claims success but has `authRequired: false`, so the check rejects it and the fallback
// answers in its place.
test('a logout that still leaves the user signed in counts as failed', async () => {
  link.answer('onboarding:logout-to-onboarding', () => ({ ok: true, authRequired: false, deviceSetupCompleted: true }))
  assert.deepEqual(await onboarding.logoutToOnboarding(), {
    ok: false,
    authRequired: true,
    deviceSetupCompleted: null,
    error: 'preload-bridge-missing',
  })
})

test('an incomplete event never reaches the wizard', () => {
  const onEvent = mock.fn()
  onboarding.onBootstrapEvent(onEvent)
  const permission = unknownPermissions()
  const event = { type: 'permission-updated', timestamp: 1 }
  // This event lacks all permissions but one and is dropped; the next is whole, and the listener
  // gets it alone.
  link.push('onboarding:bootstrap-event', { ...event, permission: { accessibility: permission.accessibility } })
  link.push('onboarding:bootstrap-event', { ...event, permission })
  assert.deepEqual(
    onEvent.mock.calls.map((call) => call.arguments),
    [[{ ...event, permission }]],
  )
})
