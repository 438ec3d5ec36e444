import { AnimatePresence, motion } from 'motion/react'
import { appearances, IconButton, icons } from '../../kit/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { isBusy } from '../../state/session-tab.ts'
import { useComposer, useSessionStore, useVoiceInput } from '../../stores.ts'
import { VoiceButtons } from './voice-buttons.tsx'

/** Speaking, and sending or stopping. */
export function ComposerButtons() {
  const isRecording = useVoiceInput((state) => state.voiceState === 'recording')
  const hasText = useComposer((state) => state.text.trim() !== '')
  const tab = useSessionStore(activeTab)
  const isRunning = tab !== undefined && isBusy(tab)
  const canSend = tab !== undefined && !isRunning && (hasText || tab.attachments.length > 0)
  const { send, stop } = useComposer.getState()
  return (
    <>
      <VoiceButtons />
      <AnimatePresence initial={false} mode="popLayout">
        {isRunning && !isRecording && (
          <motion.span key="stop" {...appearances.smallControl}>
            <IconButton
              place="composer"
              tone="accent"
              icon={icons.stop}
              weight="fill"
              label="Stop running task"
              title="Stop running task (Esc)"
              onClick={() => void stop()}
            />
          </motion.span>
        )}
        {canSend && !isRecording && (
          <motion.span key="send" {...appearances.smallControl}>
            <IconButton
              place="composer"
              tone="accent"
              icon={icons.send}
              weight="bold"
              label="Send"
              title="Send (Enter)"
              onClick={() => void send()}
            />
          </motion.span>
        )}
      </AnimatePresence>
    </>
  )
}
