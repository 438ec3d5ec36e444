/** Serves the office scene to this computer alone. Any page may ask whether it runs. */
import { fstatSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import { flushCompileCache, stripTypeScriptTypes } from 'node:module'
import { extname, join } from 'node:path'

export const PORT = 4321
/** Nothing else of this folder leaves the server. */
const SERVED = /^\/(scene\/[a-z-]+\.ts|assets\/processed\/[\w-]+\.png)$/
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.ts': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
}

export const server = createServer(async ({ method, url = '/' }, response) => {
  const path = url.split('?')[0]!
  if (path === '/api/generate') {
    return answer(response, 501, 'This office draws its own figures and makes no new ones.')
  }
  if (method !== 'GET' && method !== 'HEAD') return answer(response, 405, 'Only GET')
  if (path === '/') return sendFile(response, 'index.html', { 'access-control-allow-origin': '*' })
  return SERVED.test(path) ? sendFile(response, path) : answer(response, 404, 'Not found')
})

async function sendFile(response: ServerResponse, path: string, headers: Record<string, string> = {}) {
  try {
    const file = await readFile(join(import.meta.dirname, path))
    const body = path.endsWith('.ts') ? stripTypeScriptTypes(file.toString()) : file
    response.writeHead(200, { 'content-type': TYPES[extname(path)], ...headers }).end(body)
  } catch {
    answer(response, 404, 'Not found')
  }
}

function answer(response: ServerResponse, status: number, text: string) {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text)
}

if (import.meta.main) {
  server.listen(PORT, '127.0.0.1', () => console.log(`The office is open at http://127.0.0.1:${PORT}`))
  endWithStarter()
  flushCompileCache() // whoever ends the server by a signal leaves no time for it
}

/** A program that has started the server may be killed before it can end it. Its pipe then closes. */
function endWithStarter() {
  const input = fstatSync(0, { throwIfNoEntry: false } as object)
  if (input?.isSocket() || input?.isFIFO()) process.stdin.resume().on('close', () => process.exit())
}
