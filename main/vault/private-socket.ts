/** Listens on a socket that only this user can open. Throws when the path is taken by anything but a crashed run's socket. */
import { once } from 'node:events'
import { lstatSync, mkdirSync, statSync, unlinkSync } from 'node:fs'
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
  const existing = lstatSync(path, { throwIfNoEntry: false })
  if (!existing) return
  if (!existing.isSocket()) throw new Error(`${path} is not a socket and stays as it is`)
  if (!(await refusesConnections(path))) throw new Error(`${path} is in use by another process`)
  try {
    unlinkSync(path)
  } catch (error) {
    log(`[vault-rpc] unlink stale socket failed: ${errorMessage(error)}`)
  }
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
