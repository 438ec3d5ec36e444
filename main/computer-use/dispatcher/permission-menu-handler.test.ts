/*
 * Shows screens as text to PermissionMenuHandler and compares what it does. Keys and events go
 * into one list, so their order is checked too. The faked clock lets seconds pass at once.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { PermissionMenuHandler } from './permission-menu-handler.ts'

const menu = (accessibility: string, recording: string) =>
  `Computer Use needs macOS permissions\n  Accessibility: ${accessibility}\n  Screen Recording: ${recording}`
/**
 * Arrow down, then Enter: the answer expected when the menu shows no mark.
 */
const RETRY = '\x1b[B\r'

function watchMenus(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const happened: string[] = []
  const handler = new PermissionMenuHandler({
    writeKeys: (keys) => happened.push(keys),
    onEvent: (event) => happened.push('missing' in event ? `needs ${event.missing}` : event.type),
  })
  return {
    show: (screen: string) => handler.onScreen(screen),
    wait: (ms: number) => t.mock.timers.tick(ms),
    // Empties the list, so the next look sees just what came after.
    takeHappened: () => happened.splice(0),
  }
}

test('the user is told once which permissions are missing; once they are granted, Claude Code tries again', (t) => {
  const { show, wait, takeHappened } = watchMenus(t)
  show('Computer Use needs macOS permissions\n  Accessibility: ✔') // half drawn
  show(menu('✘', '✔'))
  // The same menu drawn again with other text around it isn't told twice.
  show(`Tip\n${menu('✘', '✔')}`)
  assert.deepEqual(takeHappened(), ['needs Accessibility'])
  show(menu('✔', '✔'))
  show('❯')
  // The menu is gone and five seconds pass; by then the retry must be told as a success.
  wait(5_000)
  assert.deepEqual(takeHappened(), [RETRY, 'permission-granted-and-retried'])
})

test('a menu that stays or comes back after that is told, and not answered again and again', (t) => {
  const { show, wait, takeHappened } = watchMenus(t)
  show(menu('✔', '✔'))
  wait(5_000)
  show(`Tip\n${menu('✔', '✔')}`)
  assert.deepEqual(takeHappened(), [RETRY, 'permission-blocked'])
  show('❯')
  show(menu('✔', '✔'))
  show('❯')
  // Back after an answer, the menu is told as blocked, not as a permission that is needed.
  show(menu('✘', '✔'))
  assert.deepEqual(takeHappened(), [RETRY, 'permission-blocked'])
})

test('the control of programs is confirmed, once a second at most', (t) => {
  const { show, wait, takeHappened } = watchMenus(t)
  // Recognised though some words run together without blanks.
  const question = 'Computer Usewants to control theseapps\n  Maps'
  show(question)
  assert.deepEqual(takeHappened(), [])
  show(`${question}\n ❯ Allow for this session`)
  // No time has passed since the answer to the screen before, so no second Enter follows.
  show(`${question}\n ❯ Allow for this session\n Enter to confirm`)
  assert.deepEqual(takeHappened(), ['\r', 'per-task-approval-confirmed'])
  wait(1_001)
  show(`${question}\n ❯ Allow for this session`)
  assert.deepEqual(takeHappened(), ['\r', 'per-task-approval-confirmed'])
})

test('of the options the one that lets Claude Code go on is taken, wherever the mark stands', (t) => {
  const { show, wait, takeHappened } = watchMenus(t)
  const question = 'Claude wants to use these apps\n   Maps'
  const deny = 'Deny, and tell Claude what to do differently'
  // The mark is on the second option, and the line 'Maps only' doesn't count as one, so a single
  // arrow up reaches the first.
  show(`${question}\n   Allow for this session\n     Maps only\n ❯ ${deny}\n enter to confirm`)
  assert.deepEqual(takeHappened(), ['\x1b[A\r', 'per-task-approval-confirmed'])
  // Here the mark is on 'Try again' already, so Enter alone does it.
  show(`${menu('✔', '✔')}\n ❯ Try again\n   Cancel`)
  wait(5_000)
  assert.deepEqual(takeHappened(), ['\r', 'permission-blocked'])
})
