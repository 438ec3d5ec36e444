/**
 * Identity providers finish in the user's browser and lead back into the app: by a `tarvio:` address, which reaches this
 * process in three ways, or by a page on a loopback port. Whatever arrives is passed on to the page that signs in.
 */
import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import type { AppHost, AppWindow } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AuthCallbackPayload } from '../../../window-bridge/sign-in.ts'
import { LOOPBACK_CALLBACK_ADDRESS } from '../../../window-bridge/sign-in-callback.ts'
import { sendBrowserPage } from '../browser-page.ts'
import { pushToWindow } from '../page-pushes.ts'
import { whenLoaded } from '../when-loaded.ts'
import { parseAuthCallbackUrl, parseLoopbackCallbackUrl } from './sign-in-addresses.ts'

type ForwardCallback = (callback: AuthCallbackPayload) => void

type Dependencies = {
  app: AppHost
  /** The window whose page signs in. */
  getWindow: () => AppWindow | null
  argv: string[]
  /** Resolves with the first window: the app may have been started by a callback. */
  started: Promise<void>
  logMain: (message: string) => void
}

export function receiveAuthCallbacks({ app, getWindow, argv, started, logMain }: Dependencies): void {
  if (!app.holdSingleInstance()) {
    logMain('[auth:protocol] another instance owns the single-instance lock; skipping handler registration')
    return
  }
  claimAddresses(app, logMain)

  const forward: ForwardCallback = async (callback) => {
    await started
    const window = getWindow()
    if (!window) return logMain('[auth:protocol] callback received but no main window; dropping')
    logMain('[auth:protocol] forwarding callback to renderer')
    whenLoaded(window, () => pushToWindow(window, 'auth:callback', callback))
    window.show()
  }
  app.onWillQuit(startAuthLoopbackServer(forward, logMain))
  app.onOpenUrl((url) => {
    const callback = parseAuthCallbackUrl(url)
    if (callback) forward(callback)
    return callback !== null
  })
  app.onSecondInstance((itsArgv) => {
    const callback = findAuthCallbackInArgv(itsArgv)
    if (callback) forward(callback)
  })
  const own = findAuthCallbackInArgv(argv)
  if (own) forward(own)
}

/** Where it fails, callbacks still come through the loopback page. */
function claimAddresses(app: AppHost, logMain: (message: string) => void) {
  const failure = '[auth:protocol] tarvio: addresses do not open this app'
  try {
    if (!app.claimScheme('tarvio')) logMain(failure)
  } catch (error) {
    logMain(`${failure}: ${errorMessage(error)}`)
  }
}

function findAuthCallbackInArgv(argv: string[]): AuthCallbackPayload | null {
  return argv.map(parseAuthCallbackUrl).findLast((callback) => callback !== null) ?? null
}

/** Answers the function that stops the server. */
function startAuthLoopbackServer(forward: ForwardCallback, logMain: (message: string) => void): () => void {
  const server = createServer(answerLoopbackRequests(forward))
  server.on('error', (error: NodeJS.ErrnoException) => {
    logMain(`[auth:loopback] server error: ${error.message}${error.code ? ` (${error.code})` : ''}`)
  })
  const { hostname, port } = new URL(LOOPBACK_CALLBACK_ADDRESS)
  server.listen(Number(port), hostname, () => logMain(`[auth:loopback] listening on ${LOOPBACK_CALLBACK_ADDRESS}`))
  server.unref() // it must not keep the process running
  return () => server.close()
}

export function answerLoopbackRequests(forward: ForwardCallback): RequestListener {
  return (request, response) => {
    const callback = parseLoopbackCallbackUrl(request.url ?? '/')
    if (!callback || !isVisit(request)) {
      response.writeHead(404, { 'content-type': 'text/plain; charset=utf-8' }).end('Not found')
      return
    }
    forward(callback)
    sendBrowserPage(response, RETURNING_PAGE)
  }
}

/** Any web site could ask for the address behind the user's back, as a picture for example, or under a name of its own. */
function isVisit({ headers, socket }: IncomingMessage): boolean {
  const { host, 'sec-fetch-dest': shownAs = 'document' } = headers // browsers alone send the second
  return host === `${new URL(LOOPBACK_CALLBACK_ADDRESS).hostname}:${socket.localPort}` && shownAs === 'document'
}

const RETURNING_PAGE = {
  title: 'Returning to Tarvio',
  content: '<h1>Returning to Tarvio</h1><p>Sign-in is complete. You can return to the Tarvio app.</p>',
  closesItself: true,
}
