/** The servers and sockets on which the app listens, whatever they are for. Only Linux tells. */
import { readFileSync, readlinkSync } from 'node:fs'
import { namesIn } from './list-files.ts'

export type Listener = { port: number } | { path: string }

const LISTENING_TCP = '0A'
const LISTENING_UNIX = '00010000'

/** Those of one process. */
export function findListeners(pid: number): Listener[] {
  const own = new Set(namesIn(`/proc/${pid}/fd`).map((name) => readInode(`/proc/${pid}/fd/${name}`)))
  const tcp = readTable(`/proc/${pid}/net/tcp`)
    .filter((fields) => fields[3] === LISTENING_TCP && own.has(fields[9]!))
    .map((fields) => ({ port: Number.parseInt(fields[1]!.split(':')[1]!, 16) }))
  const sockets = readTable(`/proc/${pid}/net/unix`)
    .filter((fields) => fields[3] === LISTENING_UNIX && own.has(fields[6]!) && fields[7])
    .map((fields) => ({ path: fields[7]! }))
  return [...tcp, ...sockets]
}

function readInode(descriptor: string): string | undefined {
  try {
    return /^socket:\[(\d+)\]$/.exec(readlinkSync(descriptor))?.[1]
  } catch {
    return undefined // it has been closed
  }
}

function readTable(path: string): string[][] {
  try {
    const lines = readFileSync(path, 'utf8').trim().split('\n').slice(1)
    return lines.map((line) => line.trim().split(/\s+/))
  } catch {
    return [] // the process has ended
  }
}
