import { BUILT_IN_WORKER_ADDRESS } from '../window-bridge/worker-address.ts'

/** The cloud worker's address for the whole app: two places that look it up would one day speak to two workers. */
export function getWorkerBaseUrl(environment: NodeJS.ProcessEnv = process.env): string {
  const named = environment.TARVIO_WORKER_URL?.trim() || environment.VITE_TARVIO_WORKER_URL?.trim()
  return (named || BUILT_IN_WORKER_ADDRESS).replace(/\/+$/, '')
}
