/**
 * Whoever speaks to a program of the user by its fixed port asks here first. While that program does not run, any user of the
 * computer can listen there, take what was meant for it, with the token, and answer in its place. Linux tells whose program
 * listens.
 */
import { readFile } from 'node:fs/promises'

/** Of the program that draws the office. */
export const OFFICE_PORT = 4321

const LISTENING = '0A'
/** 127.0.0.1 and the addresses that include it, as the kernel writes them. */
const ANSWERING_IPV4 = /^(0100007F|0{8})$/
const ANSWERING_IPV6 = /^0{16}(0{16}|FFFF0000(0100007F|0{8}))$/
const FIRST_PERSON_ID = 1_000

export class ForeignPortError extends Error {
  override readonly name = 'ForeignPortError'

  constructor(port: number) {
    super(`another user of this computer listens on port ${port}`)
  }
}

export async function requireOwnPort(port: number): Promise<void> {
  if (await isPortForeign(port)) throw new ForeignPortError(port)
}

export async function isPortForeign(port: number): Promise<boolean> {
  const tables = { ipv4: await readTable('/proc/net/tcp'), ipv6: await readTable('/proc/net/tcp6') }
  return isHeldByAnotherPerson(tables, port, process.getuid?.())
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
