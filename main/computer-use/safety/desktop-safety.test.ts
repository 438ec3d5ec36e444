import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Launch } from '../../../desktop/desktop-shell.ts'
import { DesktopSafety } from './desktop-safety.ts'

/**
 * By default the helper can't be launched, so Escape is not heard unless a test passes its own
 * launch.
 */
function createSafety({
  frontmostApp = 'Notes',
  launch = () => Promise.reject<Launch>(new Error('no keyboard')),
} = {}) {
  const lines: string[] = []
  const safety = new DesktopSafety({
    desktop: { open: async () => {}, getFrontmostApp: async () => frontmostApp },
    system: { countCapturableScreens: async () => 0 },
    programs: { runAppleScript: async () => ({ ok: false, reason: 'not-started', error: '', output: '' }) },
    helpers: { launch },
    environment: {},
    platform: 'linux',
    log: (line) => lines.push(line),
  })
  return { safety, lines }
}

test('one stop ends everything that works for the user, each once, also where Escape is not heard', async () => {
  const { safety, lines } = createSafety()
  const [session, browserTask] = [new AbortController(), new AbortController()]
  assert.equal(await safety.startEscapeMonitor(session), false)
  // The session is now both the current one and a registered one.
  const leave = safety.registerActiveAutomation(session, 'cua-loop')
  safety.registerActiveAutomation(browserTask, 'browser-task:tab')
  leave()
  safety.stopEscapeMonitor()
  safety.registerActiveAutomation(session, 'cua-loop')
  // Registered and current again, the session must still be counted once: with the browser task
  // that makes 2.
  safety.startEscapeMonitor(session)
  assert.equal(safety.stopAllAutomation('User pressed stop button'), 2)
  assert.equal(session.signal.reason, 'User pressed stop button')
  // Both controllers are aborted by now and one is still registered, but only those that were
  // running count.
  assert.equal(safety.stopAllAutomation('again'), 0)
  // At that moment the session had left, and the browser task was the one still active.
  assert.ok(lines.includes('[safety] stopEscapeMonitor deferred — 1 automation(s) still active'))
})

test('a program that has heard Escape is started again when it ends by itself', async () => {
  const { promise: isStartedAgain, resolve } = Promise.withResolvers<void>()
  let starts = 0
  const launch = async () => {
    // The second launch is the proof. The helper prints its ready line and exits at once, so it
    // ends without having been told to.
    if (++starts === 2) resolve()
    return { command: process.execPath, args: ['-e', 'console.log("TAP_READY")'], env: {} }
  }
  const { safety } = createSafety({ launch })
  assert.equal(await safety.startEscapeMonitor(new AbortController()), true)
  await isStartedAgain
  // Stops the monitor, which would otherwise go on with a helper that keeps ending.
  safety.close()
})

/**
 * A case without a target falls back to the application in front, which is Notes here. A case
 * without apps uses the two names given as the default in the loop.
 */
const allowlist = [
  {
    rule: 'a part of the name is enough',
    tool: 'click_coordinate',
    target: 'Safari Technology Preview',
    allowed: true,
  },
  { rule: 'another application is kept from changes', tool: 'click_coordinate', target: 'Mail', allowed: false },
  { rule: 'without a target the one in front counts', tool: 'type_text', allowed: false },
  { rule: 'looking is always allowed', tool: 'list_windows', target: 'Mail', allowed: true },
  { rule: 'so are tools that nobody has judged', tool: 'new_tool', target: 'Mail', allowed: true },
  { rule: 'an empty list allows all', apps: [], tool: 'type_text', target: 'Mail', allowed: true },
]
for (const { rule, apps = ['Safari', 'TextEdit'], tool, target, allowed } of allowlist) {
  test(`allowed applications: ${rule}`, async () => {
    // The third argument is the application in front as the caller knows it; undefined makes
    // DesktopSafety ask the desktop.
    const answer = await createSafety().safety.checkAppAllowlist(apps, tool, undefined, target)
    assert.equal(answer.allowed, allowed)
    // The allowed names can be written out, since the blocked cases all use the default list.
    const blocked = `Action blocked: "${target ?? 'Notes'}" is not in the allowed apps list. Allowed: Safari, TextEdit`
    assert.equal(answer.reason, allowed ? undefined : blocked)
  })
}
