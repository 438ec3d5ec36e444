/**
 * The cloud worker that a build without one of its own uses: the local account service, which the main process runs on
 * this computer.
 */
export const BUILT_IN_WORKER_ADDRESS = 'http://127.0.0.1:18790'

/** Also when that service had to take another port. */
export function isLocalWorker(address: string): boolean {
  return address.startsWith('http://127.0.0.1:')
}
