import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import type { DevTools, PageFile } from '../desktop-shell.ts'
import { answerLogins } from '../proxy-login.ts'

/** Exists nowhere else: the host answers it itself, so there is no port and no other program can reach the pages. */
export const PAGE_ORIGIN = 'http://tarvio.localhost'
const ATTACHMENT_SCHEME = 'tarvio-attachment:'
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}
/**
 * Widgets can't load anything, but peer connections and their like would still get out. This stops those, in every frame of
 * the page, and leaves the rest as it is.
 */
const CONNECTION_ALLOWLIST = {
  name: 'Connection-Allowlist',
  value: `("http://*:*/*" "https://*:*/*" "${ATTACHMENT_SCHEME}//*"); redirects=allow`,
}
const NOT_FOUND: PageFile = { status: 404, type: 'text/plain', body: Buffer.from('Not found') }

type Options = {
  page: DevTools
  frameId: string
  /** null: the request goes on to the network. */
  read: (url: string) => Promise<PageFile | null>
  mayNavigate: (url: string) => boolean
}
type PausedRequest = { requestId: string; frameId: string; resourceType: string; request: { url: string } }

/** Answers what a window's page loads, and refuses to leave the page where the app does not want it. */
export async function answerPageRequests({ page, frameId, read, mayNavigate }: Options) {
  page.on('Fetch.requestPaused', async ({ requestId, request: { url }, resourceType, ...paused }: PausedRequest) => {
    const leavesPage = resourceType === 'Document' && paused.frameId === frameId && !mayNavigate(url)
    const refuse = (errorReason: string) => void page.send('Fetch.failRequest', { requestId, errorReason })
    if (leavesPage) return refuse('Aborted')

    const file = await read(url)
    if (!file) return void page.send('Fetch.continueRequest', { requestId })
    const answer = {
      requestId,
      responseCode: file.status,
      responseHeaders: [{ name: 'Content-Type', value: file.type }, CONNECTION_ALLOWLIST],
      body: Buffer.from(file.body.buffer, file.body.byteOffset, file.body.byteLength).toString('base64'),
    }
    page.send('Fetch.fulfillRequest', answer).catch(() => refuse('Failed')) // a file can be too large to cross
  })
  const patterns = [
    { urlPattern: `${PAGE_ORIGIN}/*` },
    { urlPattern: `${ATTACHMENT_SCHEME}//*` },
    { urlPattern: '*', resourceType: 'Document' },
    // The browser would ask the user for the password of the proxy, at each start.
    ...['XHR', 'Fetch'].map((resourceType) => ({ urlPattern: 'https://*', resourceType })),
  ]
  answerLogins(page, 'Default')
  await page.send('Fetch.enable', { patterns, handleAuthRequests: true })
}

type ReadAttachment = (url: string) => Promise<PageFile>

/** Answers the files of the built pages, nothing outside their folder, and attachments. */
export async function readForPage(url: string, pagesFolder: string, readAttachment: ReadAttachment | null) {
  try {
    if (url.startsWith(ATTACHMENT_SCHEME)) return (await readAttachment?.(url)) ?? NOT_FOUND
    return url.startsWith(`${PAGE_ORIGIN}/`) ? await readPageFile(new URL(url).pathname, pagesFolder) : null
  } catch (error) {
    console.error(`[window] ${url} cannot be read: ${errorMessage(error)}`)
    return NOT_FOUND
  }
}

async function readPageFile(pathname: string, folder: string): Promise<PageFile> {
  const path = join(folder, decodeURIComponent(pathname === '/' ? '/index.html' : pathname))
  if (!path.startsWith(folder + sep) || !existsSync(path)) return NOT_FOUND
  return { status: 200, type: TYPES[extname(path)] ?? 'application/octet-stream', body: await readFile(path) }
}
