/*
 * The daemon's status is read in two ways: polled for display by useDaemonStatus, and on demand by
 * startDaemon before a setup goes on. accountsOf and startDaemon take only `daemon === 'ok'` as
 * running.
 */
import type { DaemonAccountState, DaemonStatus } from '../../../window-bridge/messaging-daemon.ts'
import { settle } from '../../../window-bridge/result.ts'
import { usePolled } from './use-polled.ts'

const STATUS_INTERVAL_MS = 5_000

export function useDaemonStatus() {
  const { answer, refresh } = usePolled(() => tarvioDaemon.status(), STATUS_INTERVAL_MS)
  return { status: answer?.ok ? answer.value : null, refresh }
}

export function accountsOf(status: DaemonStatus | null): DaemonAccountState[] {
  return status?.daemon === 'ok' ? status.accounts : []
}

/** The first step of every setup. Answers what the running daemon says, and throws why it can't be started. */
export async function startDaemon(): Promise<DaemonStatus | null> {
  const isRunning = (status: DaemonStatus | null) => (status?.daemon === 'ok' ? status : null)
  const read = async () => {
    const answer = await settle(tarvioDaemon.status())
    return isRunning(answer.ok ? answer.value : null)
  }
  const status = await read()
  if (status) return status
  // Reached only when the daemon is not running. The status is read anew afterwards, and is still
  // null if the daemon doesn't report 'ok' by then.
  const installed = await tarvioDaemon.install()
  if (!installed.ok) throw new Error(installed.error)
  return read()
}
