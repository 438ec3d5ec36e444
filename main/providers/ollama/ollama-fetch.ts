/**
 * Every request to Ollama's port goes through here, and whoever runs Ollama's own program asks `isOllamaForeign` first. While
 * Ollama does not run, any user of the computer can listen there, read the chat that was meant for it and answer with tool
 * calls. Linux tells whose program listens.
 */
import { readFile } from 'node:fs/promises'

const OLLAMA_PORT = 11434
const LISTENING = '0A'
/** 127.0.0.1 and the addresses that include it, as the kernel writes them. */
const ANSWERING_IPV4 = /^(0100007F|0{8})$/
const ANSWERING_IPV6 = /^0{16}(0{16}|FFFF0000(0100007F|0{8}))$/
const FIRST_PERSON_ID = 1_000

export const FOREIGN_OLLAMA_TEXT = `another user of this computer listens on port ${OLLAMA_PORT}`

export class ForeignOllamaError extends Error {
  override readonly name = 'ForeignOllamaError'
}

export async function ollamaFetch(...request: Parameters<typeof fetch>): Promise<Response> {
  if (await isOllamaForeign()) throw new ForeignOllamaError(FOREIGN_OLLAMA_TEXT)
  return fetch(...request)
}

export async function isOllamaForeign(): Promise<boolean> {
  const tables = { ipv4: await readTable('/proc/net/tcp'), ipv6: await readTable('/proc/net/tcp6') }
  return isHeldByAnotherPerson(tables, OLLAMA_PORT, process.getuid?.())
}

export function isHeldByAnotherPerson(
  { ipv4, ipv6 }: { ipv4: string; ipv6: string },
  port: number,
  ownId: number | undefined,
): boolean {
  // An IPv6 listener gets only the calls that no IPv4 listener takes.
  const userId = listenerIn(ipv4, ANSWERING_IPV4, port) ?? listenerIn(ipv6, ANSWERING_IPV6, port)
  return userId !== undefined && userId !== ownId && !isService(userId)
}

function listenerIn(table: string, answering: RegExp, port: number): number | undefined {
  for (const row of table.split('\n')) {
    const [, local = '', , state, , , , userId] = row.trim().split(/\s+/)
    const [host = '', hexPort = ''] = local.split(':')
    if (state === LISTENING && Number.parseInt(hexPort, 16) === port && answering.test(host)) return Number(userId)
  }
  return undefined
}

/** Ollama may be installed as one. The upper ids are lent to services while they run; the last of them is "nobody". */
function isService(userId: number): boolean {
  return userId < FIRST_PERSON_ID || (userId >= 61_184 && userId <= 65_534)
}

/** Empty where the system keeps no such table. */
function readTable(path: string): Promise<string> {
  return readFile(path, 'utf8').catch(() => '')
}
