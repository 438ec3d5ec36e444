/*
 * Draws the state of one tab over its list: a moving label while it is busy, a notice when its
 * session is dead, or a notice with a retry when it has failed. The buttons act on the stores
 * directly, so no callbacks are passed in.
 */
import { AnimatePresence, motion } from 'motion/react'
import { appearances, Button, icons } from '../../kit/index.ts'
import { isBusy, type SessionTab } from '../../state/session-tab.ts'
import { useComposer, useSessionStore } from '../../stores.ts'
import { ThinkingIndicator } from './thinking-indicator.tsx'
import './status-strip.css'

type StatusStripProps = Pick<SessionTab, 'id' | 'status' | 'currentActivity' | 'messages'>

/** Lies over the end of the list: what the assistant is doing, or how it ended. */
export function StatusStrip({ id, status, currentActivity, messages }: StatusStripProps) {
  const isTabBusy = isBusy({ status })
  // Without a message of the user there is no prompt to interrupt, and the button stays away even
  // while the tab is busy.
  const prompt = messages.findLast(({ role }) => role === 'user')
  // AnimatePresence stays mounted outside the condition; inside it, it would go together with the
  // button, which could then not play its exit.
  return (
    <div className="status-strip">
      {isTabBusy && <ThinkingIndicator label={currentActivity || 'Thinking'} />}
      {status === 'dead' && <span data-failed="true">Session ended unexpectedly</span>}
      {status === 'failed' && (
        <>
          <span data-failed="true">Failed</span>
          <Button kind="text" size="small" onClick={() => useSessionStore.getState().retryPrompt()}>
            Retry
          </Button>
        </>
      )}
      <AnimatePresence>
        {isTabBusy && prompt && (
          <motion.span className="status-strip-end" {...appearances.tab}>
            <InterruptButton tabId={id} />
          </motion.span>
        )}
      </AnimatePresence>
    </div>
  )
}

export function InterruptButton({ tabId }: { tabId: string }) {
  const interrupt = () => {
    useSessionStore.getState().stopTab(tabId)
    useComposer.getState().focusField() // the button goes, and the next words are for the field
  }
  return (
    <Button kind="accent" size="small" icon={icons.stop} title="Stop current task" onClick={interrupt}>
      Interrupt
    </Button>
  )
}
