/*
 * Gives each agent browser an Electron session of its own and each page in it a hidden off-screen
 * window. A new page starts blank, gets the debugger attached and is then driven through
 * `OffscreenPage`, which receives DevTools access, painted frames and the window's end as
 * callbacks. Requests for new windows come out as announced addresses, while permissions and
 * downloads are refused for the whole session. Closing a browser destroys its windows and frees
 * its partition name for another opening.
 */
import { EventEmitter } from 'node:events'
import { BrowserWindow, type Event, type Session, session, type WebContents } from 'electron'
import type { AgentBrowser, BrowserHost, DevTools } from '../desktop-shell.ts'
import { type Frames, OffscreenPage } from '../offscreen-page.ts'

const JPEG_QUALITY = 75
/** The pace of animation frames, on which scripts wait, also where nobody looks. */
const UNSEEN_FRAMES_PER_SECOND = 8

type PageOptions = Parameters<AgentBrowser['newPage']>[0]

export function createAgentBrowsers(): BrowserHost {
  const openPartitions = new Set<string>()
  return {
    open(partition, { userAgent }) {
      if (openPartitions.has(partition)) throw new Error(`The browser partition '${partition}' is already open`)
      openPartitions.add(partition)
      // The name is taken until `close()`, so two browsers cannot share one store at the same
      // time.
      return openBrowser(partition, userAgent, () => openPartitions.delete(partition))
    },
    async remove(partition) {
      const store = session.fromPartition(partition)
      await Promise.all([store.clearStorageData(), store.clearCache(), store.clearAuthCache()])
    },
  }
}

function openBrowser(partition: string, userAgent: string, onClose: () => void): AgentBrowser {
  const store = session.fromPartition(partition)
  store.setUserAgent(userAgent)
  refuseWhatNobodySees(store)
  const windows = new Set<BrowserWindow>()
  let closed = false

  return {
    async newPage(options) {
      if (closed) throw new Error('The browser is closed')
      const window = openHiddenWindow(store, options)
      windows.add(window)
      window.on('closed', () => windows.delete(window))
      return startPage(window, options)
    },
    close() {
      if (closed) return
      // Set before anything is destroyed, so that `onClose` runs once. A second run could free the
      // name after another browser has taken it.
      closed = true
      // Each `closed` event deletes its window from this set, which a loop over a Set tolerates.
      for (const window of windows) window.destroy()
      onClose()
    },
  }
}

function openHiddenWindow(store: Session, { width, height }: PageOptions): BrowserWindow {
  return new BrowserWindow({
    width,
    height,
    show: false,
    frame: false,
    enableLargerThanScreen: true,
    webPreferences: {
      session: store,
      offscreen: { deviceScaleFactor: 1 },
      backgroundThrottling: false,
      sandbox: true,
      disableDialogs: true, // they would appear on the user's screen
    },
  })
}

async function startPage(window: BrowserWindow, options: PageOptions): Promise<OffscreenPage> {
  const contents = window.webContents
  contents.setAudioMuted(true)
  await contents.loadURL('about:blank') // until then there is nothing to attach to
  contents.debugger.attach('1.3')
  const page = new OffscreenPage({
    id: window.id,
    session: devToolsOf(contents),
    openSession: (sessionId) => devToolsOf(contents, sessionId),
    closeTarget: async () => window.destroy(),
    createFrames: ({ show }) => watchPainting(contents, show),
  })
  // These listeners come before `setUp`, so that a crash or closing during it is already noted.
  window.on('closed', () => page.markClosed())
  contents.on('render-process-gone', (_event, { reason }) => page.markCrashed(reason))
  refusePopups(contents, (url) => page.announcePopup(url))
  await page.setUp(options)
  return page
}

/** `sessionId` is that of a frame; the page itself has none. */
function devToolsOf({ debugger: session }: WebContents, sessionId = ''): DevTools {
  // One emitter for each session; 0 lifts Node's limit, past which it would warn of a leak.
  const listeners = new EventEmitter().setMaxListeners(0)
  const pass = (_event: Event, method: string, params: { sessionId?: string }, sender: string) => {
    if (sender === sessionId) listeners.emit(method, params)
    // The end of a frame's session is reported under its parent, so the id is looked for in
    // `params`, not in `sender`. Without this, listeners of frames long gone would pile up on the
    // debugger.
    if (method === 'Target.detachedFromTarget' && params.sessionId === sessionId) session.off('message', pass)
  }
  session.setMaxListeners(0)
  session.on('message', pass)
  return {
    send: async (method, params) => session.sendCommand(method, params, sessionId || undefined),
    on(method, run) {
      listeners.on(method, run)
      return () => listeners.off(method, run)
    },
  }
}

/** Electron paints only what has changed, but also when it ends up looking the same. */
function watchPainting(contents: WebContents, show: (jpeg: Buffer) => void): Frames {
  let last: Buffer | null = null
  let isSeen = false
  contents.on('paint', (_event, _changed, image) => {
    // Checked before the encoding, so that unseen paints cost no JPEG work.
    if (!isSeen) return
    const jpeg = image.toJPEG(JPEG_QUALITY)
    if (last?.equals(jpeg)) return
    last = jpeg
    show(jpeg)
  })
  return {
    setRate(framesPerSecond) {
      isSeen = framesPerSecond > 0
      // With 0, frames stop being shown but the page keeps a pace of 8; with 10, they are shown at
      // 10.
      contents.setFrameRate(framesPerSecond || UNSEEN_FRAMES_PER_SECOND)
      // What changed unseen was dropped, and a page at rest would not paint again by itself. A
      // picture equal to the last one shown is still left out.
      if (isSeen) contents.invalidate()
    },
    close: () => {}, // it ends with the page
  }
}

/** Many pages open a blank window first and give it the address later, so that one stays open, unseen, until then. */
function refusePopups(contents: WebContents, announce: (url: string) => void) {
  contents.setWindowOpenHandler(({ url }) => {
    if (url === '' || url === 'about:blank') return { action: 'allow', overrideBrowserWindowOptions: { show: false } }
    announce(url)
    return { action: 'deny' }
  })
  contents.on('did-create-window', (popup) => {
    popup.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
    popup.webContents.on('will-navigate', (event) => {
      event.preventDefault()
      announce(event.url)
      // Put off until the event has been handled; by then the window may already be gone.
      setImmediate(() => popup.isDestroyed() || popup.destroy())
    })
  })
}

/** Electron lets every page use the microphone, start other programs and ask the user where to save a download. */
function refuseWhatNobodySees(store: Session) {
  store.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  store.setPermissionCheckHandler(() => false)
  // Electron returns the same session whenever a partition is opened again, so the listener is
  // first taken off, or it would be added once for each opening. This needs `refuseDownload` to be
  // one shared function.
  store.off('will-download', refuseDownload).on('will-download', refuseDownload)
}

function refuseDownload(event: Event) {
  event.preventDefault()
}
