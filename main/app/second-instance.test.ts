/*
 * Plays further starts of the app against fake windows, by emitting the arguments that a second
 * process would hand over. What counts is which window opens or shows, what is logged and whether
 * the user is notified.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { createAppWindows } from '../../test/fakes/app-windows.ts'
import { showOnSecondInstance } from './second-instance.ts'

test('a second start brings the hidden overlay back, and the log keeps no sign-in codes', async () => {
  const { shell, overlay, gate, log } = createAppWindows()
  const started = Promise.withResolvers<void>()
  const logMain = (message: string) => log.push(message)
  let newestBuild = 'old'
  const notify = shell.system.notify.bind(shell.system)
  const getNewestBuild = () => newestBuild
  const watched = { app: shell.app, overlay, gate, notify, getNewestBuild }
  showOnSecondInstance({ ...watched, logMain, started: started.promise })
  // `started` is still pending, so this request is put off until it resolves, while its log line
  // is written at once.
  shell.app.secondInstance.emit(['tarvio', 'tarvio://auth-callback?code=secret'])
  assert.deepEqual(log, ['[app] second-instance tarvio tarvio://auth-callback'])
  assert.equal(overlay.mainWindow, null, 'a window opened before the app was ready for it')

  started.resolve()
  // The waiting request is served in promise callbacks, which have all run by the next turn.
  await nextTurn()
  const window = shell.windows.latest
  assert.equal(overlay.mainWindow, window)
  window.load()
  window.hide()
  shell.app.secondInstance.emit(['tarvio', '--tarvio-headless'])
  assert.equal(window.visible, false)
  shell.app.secondInstance.emit(['tarvio'])
  assert.equal(window.visible, true)
  // The first request created the window and the later one revealed it, so one window was opened
  // in all.
  assert.equal(shell.windows.opened.length, 1)

  assert.equal(shell.system.notifications.length, 0)
  // The build was noted as `old` at registration, so the next start finds a difference.
  newestBuild = 'new'
  shell.app.secondInstance.emit(['tarvio'])
  assert.match(shell.system.notifications[0]!.title, /old version/)
})

test('a second start shows the wizard to someone who has not signed in', async () => {
  const { shell, overlay, gate } = createAppWindows({ account: null })
  const quiet = { notify: () => true, getNewestBuild: () => '', logMain() {} }
  showOnSecondInstance({ app: shell.app, overlay, gate, ...quiet, started: Promise.resolve() })
  // Gives the resolved `started` time to mark the app as ready.
  await nextTurn()
  shell.app.secondInstance.emit([])
  assert.deepEqual(
    shell.windows.all().map(({ options }) => options.query),
    [{ window: 'onboarding' }],
  )
})
