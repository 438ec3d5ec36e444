import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { createAppWindows, setUp } from '../../../test/fakes/app-windows.ts'
import { newOnboardingState } from '../../../window-bridge/onboarding-defaults.ts'

mock.method(console, 'log', () => {})
beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
})

const inSetup = { deviceSetupCompleted: false, authRequired: false, currentStep: 'permissions' } as const
const starts = [
  { device: 'set up and signed in', start: {}, window: 'overlay', keeps: true },
  { device: 'in the middle of the wizard', start: { progress: inSetup }, window: 'framed', keeps: true },
  { device: 'set up but without an account', start: { account: null }, window: 'framed', keeps: false },
  {
    device: 'in the wizard while the profile is being mounted',
    start: { account: null, progress: inSetup },
    window: 'framed',
    keeps: true,
  },
]

for (const { device: description, start, window, keeps } of starts) {
  test(`a device ${description} opens the right window`, () => {
    const { overlay, shell, device } = createAppWindows(start)
    const before = device.state
    overlay.createMainWindow()
    for (const opened of shell.windows.opened) opened.load() // the first may open a second
    const shown = shell.windows.all().filter(({ visible }) => visible)
    assert.deepEqual(
      shown.map(({ options }) => options.kind),
      [window],
    )
    assert.deepEqual(device.state, keeps ? before : newOnboardingState())
  })
}

test('the end of the wizard replaces its window by a new overlay', () => {
  const { gate, overlay, shell, device } = createAppWindows({ progress: inSetup })
  overlay.createMainWindow()
  const [early] = shell.windows.opened
  gate.openOnboarding('test')
  gate.onCompleteStep(device.state)
  assert.equal(overlay.mainWindow, early)

  device.state = { ...device.state, ...setUp }
  gate.onCompleteStep(device.state)
  shell.windows.latest.load()
  assert.deepEqual(shell.windows.all(), [overlay.mainWindow])
  assert.notEqual(overlay.mainWindow, early)
  assert.equal(overlay.mainWindow?.visible, true)
})

for (const canWrite of [true, false]) {
  test(`a sign-out leads to the wizard${canWrite ? '' : ', even when the disk is full'}`, () => {
    const { gate, overlay, shell, device, log } = createAppWindows()
    overlay.createMainWindow()
    device.canWrite = canWrite
    if (canWrite) assert.deepEqual(gate.signOutToOnboarding('test'), newOnboardingState())
    else assert.throws(() => gate.signOutToOnboarding('test'), /disk full/)
    assert.ok(log.includes('switch to null (test) with 0 windows open'), 'the overlay was there during the switch')
    assert.deepEqual(
      shell.windows.all().map(({ options }) => options.kind),
      ['framed'],
    )
    assert.equal(gate.isOnboardingRequired(), true)
  })
}

const callback = { url: 'tarvio://auth-callback?code=secret', params: { code: 'secret' } }
const addresses = [
  { url: 'http://127.0.0.1:8590/auth-callback?code=secret', own: false, stays: false, pushed: [callback] },
  { url: 'https://accounts.google.com/o', own: false, stays: false, browser: true },
  { url: 'about:blank', own: false, stays: false },
  { url: 'http://tarvio.localhost/', own: true, stays: true },
  {
    url: 'http://localhost:5173/?a=1',
    own: true,
    devAddress: 'http://localhost:5173',
    stays: false,
    query: { a: '1' },
  },
  { url: 'http://localhost:5173/?window=onboarding', own: true, devAddress: 'http://localhost:5173', stays: true },
]

for (const { url, own, devAddress, stays, pushed = [], browser = false, query = {} } of addresses) {
  test(`a link of the wizard to ${url} goes to the right place`, () => {
    const { onboardingWindow, shell, log } = createAppWindows({ devAddress })
    onboardingWindow.createOnboardingWindow()
    const window = shell.windows.latest
    assert.equal(window.options.mayNavigate(url, own), stays)
    assert.deepEqual(
      window.pushed.map(({ args }) => args[0]),
      pushed,
    )
    assert.deepEqual(shell.system.handedOver, browser ? [url] : [])
    assert.deepEqual(window.query, { ...query, window: 'onboarding' })
    assert.equal(window.options.popup(url, own), null)
    assert.doesNotMatch(log.join(), /secret/)
  })
}

test('a crashed wizard opens again once', () => {
  const { onboardingWindow, shell } = createAppWindows()
  onboardingWindow.createOnboardingWindow()
  shell.windows.latest.crash()
  assert.equal(shell.windows.all().length, 1)
  shell.windows.latest.crash()
  assert.equal(shell.windows.all().length, 0)
})

test('the wizard is no larger than the screen of a laptop', () => {
  const { onboardingWindow, shell } = createAppWindows()
  const [display] = shell.screen.connected
  display!.workArea = { x: 0, y: 25, width: 1280, height: 650 }
  onboardingWindow.createOnboardingWindow()
  assert.deepEqual(shell.windows.latest.bounds(), { x: 90, y: 25, width: 1100, height: 650 })
})
