/*
 * Puts one button beside the voice buttons, which stops the active tab's task while it is busy and
 * sends the draft otherwise. It shows when there is something to stop or send, and stays hidden
 * during a recording.
 */
import { AnimatePresence, motion } from 'motion/react'
import { appearances, IconButton, icons } from '../../kit/index.ts'
import { activeTab, isActiveTabBusy } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore, useVoiceInput } from '../../stores.ts'
import { VoiceButtons } from './voice-buttons.tsx'

/** Speaking, and sending or stopping. */
export function ComposerButtons() {
  const isRecording = useVoiceInput((state) => state.voiceState === 'recording')
  const isRunning = useSessionStore(isActiveTabBusy)
  const hasFiles = useSessionStore((state) => Boolean(activeTab(state)?.attachments.length))
  const hasText = useComposer((state) => state.text.trim() !== '')
  const { send, stop } = useComposer.getState()
  // A running task takes precedence even if text is waiting in the field. The label also serves as
  // the key below, so changing from Send to Stop swaps two elements and animates both.
  const button = isRunning
    ? ({ label: 'Stop running task', title: 'Stop running task (Esc)', icon: icons.stop, weight: 'fill' } as const)
    : ({ label: 'Send', title: 'Send (Enter)', icon: icons.send, weight: 'bold' } as const)
  return (
    <>
      <VoiceButtons />
      <AnimatePresence initial={false} mode="popLayout">
        {(isRunning || hasText || hasFiles) && !isRecording && (
          <motion.span key={button.label} {...appearances.smallControl}>
            <IconButton place="composer" tone="accent" onClick={() => void (isRunning ? stop() : send())} {...button} />
          </motion.span>
        )}
      </AnimatePresence>
    </>
  )
}
