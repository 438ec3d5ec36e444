import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakeDesktopShell } from '../../test/fakes/desktop-shell.ts'
import { createDiagnosticsReport } from './diagnostics.ts'
import { answerWindowRequests } from './other-windows.ts'
import { PageCallRegistry } from './page-calls.ts'
import { openInTerminal } from './project-terminal.ts'

let folder: string
beforeEach(() => {
  // The real path, since the system's temporary folder can lie behind a symbolic link, as it does
  // on macOS.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvio-desktop-')))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('the diagnostics hold the end of the log, however long it is, and nothing of another account', () => {
  const tarvioEngine = { getHealth: () => ({ tabs: [], queueDepth: 0 as const }) }
  const report = (logPath: string) =>
    createDiagnosticsReport({ app: new FakeDesktopShell().app, tarvioEngine, logPath })
  const logPath = join(folder, 'log')
  const lines = Array.from({ length: 20_000 }, (_, index) => `line ${index} of the log`)
  writeFileSync(logPath, `${lines.join('\n')}\n`)
  assert.equal(report(logPath).recentLogs, lines.slice(-100).join('\n'))
  assert.equal(report(join(folder, 'missing')).recentLogs, '')

  // Whatever stands before the line that mounts a profile is left out; that line itself is kept.
  const otherLines = ['[main] [profiles] switching profile (clerk sign-in) -> signed-in', '[agent] "Ann" has ended']
  const ownLines = ['[main] [profiles] mounted user_B', 'line of this account']
  writeFileSync(logPath, `${[...otherLines, ...ownLines].join('\n')}\n`)
  assert.equal(report(logPath).recentLogs, ownLines.join('\n'))
})

test('where nobody can look at other windows, pages get none', async () => {
  // Throws when called, so none of these functions can yield a window.
  const refuse = () => assert.fail('not allowed')
  const pageCalls = new PageCallRegistry()
  answerWindowRequests(pageCalls.answer, {
    desktop: { windows: { listWindows: refuse, focusProcessByPid: refuse } },
    windowTexts: { extractAccessibilityTree: refuse },
    screenCaptures: { captureWindowThumbnail: async () => null },
  })
  const ask = (channel: string, ...args: unknown[]) => pageCalls.request({} as never, channel, args)
  assert.deepEqual(await ask('dori:list-windows'), [])
  assert.equal(await ask('dori:get-active-window'), null)
  // The screenshot is null and a fixed text takes the place of the tree, so the page still gets an
  // object of the usual shape.
  const context = { screenshot: null, a11yTree: '[Accessibility unavailable]' }
  assert.deepEqual(await ask('dori:capture-window-context', 1, 'Notes', 2), context)
  assert.partialDeepStrictEqual(await ask('dori:focus-window', 2), { success: false })
})

test('a terminal opens in a folder that exists, and only where there is one to open', async () => {
  // A shell would run this name as a command. It must reach the program unchanged, as one
  // argument.
  mkdirSync(join(folder, '$(id)'))
  writeFileSync(join(folder, 'file'), '')
  const opened: string[][] = []
  const run = async (_program: string, args: string[]) => {
    opened.push(args)
    return { ok: true as const, output: '' }
  }
  // The platform is passed in, so the test runs alike on every system.
  const open = (path?: string, platform: NodeJS.Platform = 'darwin') =>
    openInTerminal(path, { programs: { run }, platform, logMain: () => {} })
  assert.equal(await open(folder, 'linux'), false)
  assert.equal(await open(join(folder, 'file')), false)
  assert.equal(await open(join(folder, '$(id)')), true)
  assert.equal(await open('~'), true)
  // Two entries for four calls: the refused ones started no program. The `~` is not expanded to
  // the home folder; it ends in the working directory of the process.
  assert.deepEqual(opened, [
    ['-a', 'Terminal', join(folder, '$(id)')],
    ['-a', 'Terminal', process.cwd()],
  ])
})
