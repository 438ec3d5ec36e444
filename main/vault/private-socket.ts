/** Listens on a socket that only this user can open. Throws when the path is taken by anything but a crashed run's socket. */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { linkSync, lstatSync, mkdirSync, renameSync, statSync, unlinkSync } from 'node:fs'
import { connect, type Server } from 'node:net'
import { dirname } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'

const PRIVATE_MODE = 0o600

export async function listenOnPrivateSocket(server: Server, path: string, log: (message: string) => void) {
  const isFile = process.platform !== 'win32'
  if (isFile) {
    mkdirSync(dirname(path), { recursive: true })
    await removeStaleSocket(path, log)
  }
  // Private from its first moment on: a change of mode would come too late for whoever connects at once.
  const umask = process.umask(0o777 & ~PRIVATE_MODE)
  try {
    server.listen(path)
  } finally {
    process.umask(umask)
  }
  await once(server, 'listening')
  if (isFile && !isPrivate(path)) {
    server.close()
    throw new Error(`${path} is not private: others of this computer could read the vault`)
  }
}

function isPrivate(path: string): boolean {
  const file = statSync(path, { throwIfNoEntry: false })
  return file !== undefined && (file.mode & 0o777) === PRIVATE_MODE
}

async function removeStaleSocket(path: string, log: (message: string) => void) {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  if (!found) return
  if (!found.isSocket()) throw new Error(`${path} is not a socket and stays as it is`)
  if (!(await refusesConnections(path))) throw inUse(path)

  // Another app may have found the same socket, and replaced it since: moved aside, it is ours alone to look at.
  const aside = `${path}.${randomUUID()}`
  try {
    renameSync(path, aside)
    const isReplaced = lstatSync(aside, { bigint: true }).mtimeNs !== found.mtimeNs
    if (isReplaced) linkSync(aside, path)
    unlinkSync(aside)
    if (!isReplaced) return
  } catch (error) {
    return log(`[vault-rpc] unlink stale socket failed: ${errorMessage(error)}`)
  }
  throw inUse(path)
}

function inUse(path: string): Error {
  return new Error(`${path} is in use by another process`)
}

async function refusesConnections(path: string): Promise<boolean> {
  const socket = connect(path)
  try {
    await once(socket, 'connect')
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ECONNREFUSED'
  } finally {
    socket.destroy()
  }
}
