/** Calls a tool of the running app, whose port and token lie in two files of the user's home folder. */
import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'

const NOT_RUNNING = 'Tarvio is not running.'

/** Waits as long as the tool takes: `fetch` would give up after five minutes. */
export async function callMainProcess(
  folder: string,
  tool: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<unknown> {
  const answer = parseJson(
    await postToApp(folder, 'main-process', '/api/mcp-tool', JSON.stringify({ tool, args }), signal),
  )
  if (isRecord(answer) && answer['ok'] === true) return answer['result']
  throw new Error(isRecord(answer) && isText(answer['error']) ? answer['error'] : 'Tarvio gave no answer.')
}

/** `server` is one of the app's, by the name of its files. */
export async function postToApp(
  folder: string,
  server: 'main-process' | 'embedded-browser',
  path: string,
  body: string,
  signal: AbortSignal,
): Promise<string> {
  const [port, token] = ['port', 'token'].map((name) => readText(join(folder, `${server}-${name}`)))
  return new Promise((resolve, reject) => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    const call = request({ host: '127.0.0.1', port, path, method: 'POST', headers, signal }, (response) =>
      text(response).then(resolve, reject),
    )
    call.on('error', (error: NodeJS.ErrnoException) =>
      reject(error.code === 'ECONNREFUSED' ? new Error(NOT_RUNNING) : error),
    )
    call.end(body)
  })
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch {
    throw new Error(NOT_RUNNING)
  }
}
