import { BUILT_IN_WORKER_ADDRESS } from '../window-bridge/worker-address.ts'

/** Where the cloud worker is reached, for the whole app. Every call goes through here, or a build that names a worker of its own would split them between two. */
export function getWorkerBaseUrl(environment: NodeJS.ProcessEnv = process.env): string {
  const named = environment.TARVIO_WORKER_URL?.trim() || environment.VITE_TARVIO_WORKER_URL?.trim()
  return (named || BUILT_IN_WORKER_ADDRESS).replace(/\/+$/, '')
}
