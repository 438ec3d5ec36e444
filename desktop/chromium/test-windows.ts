/** Windows of a small page with the real bridge, without a display and on a profile of their own. */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppWindow, WindowOptions } from '../desktop-shell.ts'
import { ChromiumWindow } from './app-window.ts'
import { ChromiumWindows } from './app-windows.ts'
import { findInstalledBrowser } from './installed-browser.ts'
import { ChromiumScreen } from './screen.ts'
import { WindowBrowser } from './window-browser.ts'
import { WindowGround } from './window-ground.ts'

const OPTIONS: WindowOptions = {
  kind: 'framed',
  title: 'Tarvio',
  icon: '',
  background: '#f5f3ef',
  place: () => ({ x: 100, y: 100, width: 800, height: 600 }),
  popup: () => null,
  // Stays on the app's own pages; other addresses are refused.
  mayNavigate: (_url, own) => own,
}

/**
 * Opens real app windows for tests, with defaults that each call can override.
 */
export class TestWindows extends ChromiumWindows {
  readonly folder: string

  /** `folder` comes from buildTestPages(). */
  constructor(folder: string) {
    // Holds for the whole process, and comes before anything here can start a browser.
    delete process.env.DISPLAY
    delete process.env.WAYLAND_DISPLAY
    super({
      browser: new WindowBrowser({
        findBrowser: findInstalledBrowser,
        // Processes that share the folder get a profile each; two instances in one process would
        // share theirs.
        profileFolder: () => join(folder, `profile-${process.pid}`),
      }),
      screen: new ChromiumScreen(),
      ground: new WindowGround(() => join(folder, 'ground')),
      buildFolder: folder,
      cannotOpen: (error) => {
        throw error
      },
    })
    this.folder = folder
  }

  async openLoaded(options: Partial<WindowOptions> = {}): Promise<AppWindow> {
    const window = this.open({ ...OPTIONS, ...options })
    // The listener is added in the same turn as the window is opened. There is no time limit here:
    // without 'ready' this waits on.
    await new Promise<void>((resolve) => window.on('ready', resolve))
    return window
  }
}

/**
 * Makes a new temporary folder with the page and the built script that `TestWindows` takes as its
 * build folder. Removing it is left to the caller.
 */
export async function buildTestPages(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-windows-'))
  mkdirSync(join(folder, 'pages'))
  writeFileSync(join(folder, 'pages/index.html'), '<title>Page</title><input type="file">')
  // Loaded on call, so that importing this module does not load vite.
  const { build } = await import('vite')
  const entry = join(import.meta.dirname, 'in-page/page-script.ts')
  const lib = { entry, formats: ['iife' as const], name: 'pageScript', fileName: () => 'chromium-page-script.js' }
  // The output goes to the folder that already holds the page, and emptying it would delete
  // pages/index.html. The project's own vite settings are left out.
  await build({ configFile: false, logLevel: 'warn', build: { outDir: folder, emptyOutDir: false, lib } })
  return folder
}

/**
 * Throws for a window of another class as well as for one whose page is not there yet.
 */
export function pageOf(window: AppWindow) {
  const page = window instanceof ChromiumWindow ? window.page : null
  if (!page) throw new Error('The page is not loaded')
  return page
}

/** Runs in the page's own world, as the page's code does. */
export async function inPage(window: AppWindow, expression: string): Promise<unknown> {
  // A promise is awaited and its value answered, so '(async () => 2)()' gives 2. The value comes
  // back as a copy, which rules out elements and functions. The gesture lets the expression do
  // what a page may do only after the user has acted.
  const { result, exceptionDetails } = await pageOf(window).devtools.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  })
  // What the expression throws in the page does not reject `send`, so it is turned into an error
  // here.
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description)
  return result.value
}
