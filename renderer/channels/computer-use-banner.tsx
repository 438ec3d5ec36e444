/*
 * Turns the computer-use status and permission notices into one current banner at most. The hook
 * reads the status at the start, after each event and, while a task is on, at intervals; notices
 * arrive through a subscription of their own. A pending notice keeps the busy banner back. The
 * buttons only send requests: what is shown changes when a later reading or notice says so.
 */
import { AnimatePresence } from 'motion/react'
import { useEffect, useState } from 'react'
import type { ComputerUsePermissionEvent, ComputerUseStatus } from '../../window-bridge/computer-use.ts'
import { settle } from '../../window-bridge/result.ts'
import { IS_MAC } from '../is-mac.ts'
import { Banner, Button, icons, StatusDot } from '../kit/index.ts'
import { truncate } from './texts.ts'

const MAX_TASK_CHARS = 60
/** Nobody tells when the last task has ended badly. */
const POLL_MS = 2_000
/**
 * Stands until the first reading arrives, so no busy banner flashes up on start.
 */
const IDLE: ComputerUseStatus = { state: 'idle', queueDepth: 0 }

/** Tells while a coding CLI moves the mouse of this computer, and what it lacks to do so. */
export function ComputerUseBanner() {
  const { status, permission } = useComputerUseStatus()
  const openSettings = () => void settle(tarvio.computerUse.openSystemSettings())
  // Stays empty without a task text, and the title then leaves that part out. With a task and a
  // `queueDepth` of 2 the title has three parts; with neither, just the first.
  const task = status.currentTaskText && truncate(status.currentTaskText, MAX_TASK_CHARS)
  return (
    <AnimatePresence initial={false}>
      {permission?.type === 'permission-needed' && (
        <Banner
          key="needed"
          tone="warning"
          mark={<icons.pointer size={16} />}
          title="Tarvio needs Accessibility for Claude Code"
          detail={`Missing: ${(permission.missing ?? []).join(', ')}`}
          action={<Button onClick={openSettings}>Open System Settings</Button>}
        />
      )}
      {permission?.type === 'permission-blocked' && (
        <Banner
          key="blocked"
          tone="error"
          mark={<icons.pointer size={16} />}
          title="Couldn't grant Claude Code permission"
          detail={
            <>
              Open System Settings → Privacy &amp; Security → Accessibility, ensure <code>claude</code> is enabled, then
              try again.
            </>
          }
          action={<Button onClick={openSettings}>Open Settings</Button>}
        />
      )}
      {!permission && status.state !== 'idle' && (
        <Banner
          key="busy"
          tone="neutral"
          mark={<StatusDot state="running" pulsing />}
          title={[
            `Claude Code is using your ${IS_MAC ? 'Mac' : 'computer'}`,
            ...(task ? [task] : []),
            ...(status.queueDepth > 0 ? [`${status.queueDepth} queued`] : []),
          ].join(' · ')}
          action={<Button onClick={() => void settle(tarvio.computerUse.abortCurrent())}>Cancel</Button>}
        />
      )}
    </AnimatePresence>
  )
}

function useComputerUseStatus() {
  const [status, setStatus] = useState(IDLE)
  const [permission, setPermission] = useState<ComputerUsePermissionEvent | null>(null)
  // The effect depends on this boolean and not on `status`, which is a new object after a reading.
  // It therefore subscribes anew only when idle turns to busy or back.
  const isBusy = status.state !== 'idle'
  useEffect(() => {
    // Cleared on cleanup, so an answer that comes late cannot set the state for an effect that has
    // ended.
    let isWanted = true
    const read = async () => {
      const answer = await settle(tarvio.computerUse.status())
      // A failed reading keeps the last known status.
      if (isWanted && answer.ok) setStatus(answer.value)
    }
    void read()
    const leave = [
      tarvio.computerUse.onEvent(({ type }) => {
        if (type === 'task-started') setPermission(null) // the user may have granted it since; it is asked for again if not
        void read()
      }),
      tarvio.computerUse.onPermission((notice) => {
        // A grant clears the notice, a confirmed approval leaves it as it is, and any other notice
        // replaces it.
        if (notice.type === 'permission-granted-and-retried') setPermission(null)
        else if (notice.type !== 'per-task-approval-confirmed') setPermission(notice)
      }),
    ]
    // Polls only while busy; when idle, events alone start a reading. Clearing an undefined timer
    // does nothing.
    const timer = isBusy ? setInterval(() => void read(), POLL_MS) : undefined
    return () => {
      isWanted = false
      clearInterval(timer)
      for (const stop of leave) stop()
    }
  }, [isBusy])
  return { status, permission }
}
