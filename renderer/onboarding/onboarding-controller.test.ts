import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import type { BootstrapJobView, OnboardingState } from '../../window-bridge/onboarding.ts'
import {
  disconnectedExtension,
  emptyBootstrapSnapshot,
  newOnboardingState,
  unknownPermissions,
} from '../../window-bridge/onboarding-defaults.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { createOnboardingController } from './onboarding-controller.ts'

const bun: BootstrapJobView = { id: 'install-bun', status: 'running', progress: 5 }
const claude: BootstrapJobView = { id: 'install-claude-code', status: 'queued' }

let link: FakePageLink
let useController: ReturnType<typeof createOnboardingController>
const controller = () => useController.getState()
const stored = (change: Partial<OnboardingState> = {}) => ({ ...newOnboardingState(), updatedAt: 1, ...change })
const snapshot = (...jobs: BootstrapJobView[]) => ({
  ...emptyBootstrapSnapshot(),
  jobs: Object.fromEntries(jobs.map((job) => [job.id, job])),
  updatedAt: 1,
})

beforeEach((t) => {
  if ('mock' in t) t.mock.method(console, 'warn', () => {})
  link = new FakePageLink()
  link.answer('onboarding:get-state', () => stored())
  link.answer('onboarding:get-bootstrap-snapshot', () => snapshot(bun, claude))
  link.answer('onboarding:start-bootstrap', () => snapshot(bun, claude))
  link.answer('onboarding:get-permission-state', unknownPermissions)
  link.answer('onboarding:get-extension-status', disconnectedExtension)
  useController = createOnboardingController(createTarvioBridge(link).onboarding)
})

test('the installs start once, as soon as somebody is signed in', async () => {
  const stop = controller().follow()
  await turn()
  const starts = () => link.sent.filter(([channel]) => channel === 'onboarding:start-bootstrap').length
  assert.deepEqual([controller().loading, starts()], [false, 0])

  link.push('onboarding:state-changed', stored({ authRequired: false }))
  link.push('onboarding:state-changed', stored({ authRequired: false, currentStep: 'permissions' }))
  await turn()
  assert.deepEqual([controller().state.currentStep, starts()], ['permissions', 1])

  stop()
  link.push('onboarding:state-changed', stored({ currentStep: 'done' }))
  assert.equal(controller().state.currentStep, 'permissions')
})

test('a step that could not be saved leaves the user where they are, and says so until it is saved', async () => {
  link.answer('onboarding:get-state', () => stored({ authRequired: false, currentStep: 'permissions' }))
  await controller().refresh()
  await controller().completeStep('permissions') // nobody answers
  assert.equal(controller().state.currentStep, 'permissions')
  assert.equal(controller().error, 'Could not save onboarding step')

  await controller().refresh()
  assert.equal(controller().error, 'Could not save onboarding step')
  link.answer('onboarding:complete-step', () => stored({ authRequired: false, currentStep: 'browser-extension' }))
  await controller().completeStep('permissions')
  assert.deepEqual([controller().state.currentStep, controller().error], ['browser-extension', null])
})

test('an install that the main process refuses to start has failed, and the others stand as they were', async () => {
  await controller().refresh()
  link.answer('onboarding:start-job', () => ({ ok: false, jobId: 'install-bun', error: 'Another install is running' }))
  const starting = controller().startJob('install-bun')
  assert.equal(controller().jobs['install-bun']?.status, 'running')
  await starting
  assert.partialDeepStrictEqual(controller().jobs, {
    'install-bun': { status: 'failed', error: 'Another install is running' },
    'install-claude-code': claude,
  })
})

test('news of one install changes that one, a snapshot all', async () => {
  const stop = controller().follow()
  await turn()
  const event = { type: 'job-updated', timestamp: 1 }
  link.push('onboarding:bootstrap-event', { ...event, job: { ...bun, progress: 60 } })
  assert.deepEqual(controller().jobs, { 'install-bun': { ...bun, progress: 60 }, 'install-claude-code': claude })
  link.push('onboarding:bootstrap-event', { ...event, job: bun, snapshot: snapshot(claude) })
  assert.deepEqual(controller().jobs, { 'install-claude-code': claude })
  stop()
})
