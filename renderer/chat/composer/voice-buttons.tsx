/*
 * Draws the voice control of the composer for each state of the voice store: a microphone when
 * idle, cancel and confirm while recording, a busy sign while transcribing. The store does the
 * recording; a press calls one of its actions, and the changed `voiceState` brings the next
 * buttons. That state is also the key of the animated span, so a change swaps the whole group, the
 * old one leaving before the new one enters.
 */
import { AnimatePresence, motion } from 'motion/react'
import { useEffect } from 'react'
import { appearances, IconButton, icons, Spinner, StatusDot, useOpenThing } from '../../kit/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore, useVoiceInput } from '../../stores.ts'

export function VoiceButtons() {
  const voiceState = useVoiceInput((state) => state.voiceState)
  const isConnecting = useSessionStore((state) => activeTab(state)?.status === 'connecting')
  const { startRecording, stopRecording, cancelRecording } = useVoiceInput.getState()
  // Nothing happens on mount; the returned cleanup stops a running take when the buttons go away.
  // Its words are still turned into text, as stopping does not discard them.
  useEffect(() => stopRecording, [stopRecording])
  /** The pressed button leaves with what it stood for. */
  const andBack = (act: () => void) => () => {
    // The promise of `startRecording` is not awaited, so the field has the focus again while the
    // system may still be asking about the microphone.
    act()
    useComposer.getState().focusField()
  }
  // Escape would hide the window otherwise, and the microphone would go on listening.
  useOpenThing(voiceState === 'recording', { element: () => null, onEscape: stopRecording })
  return (
    <AnimatePresence initial={false} mode="wait">
      <motion.span key={voiceState} className="composer-voice" {...appearances.smallControl}>
        {voiceState === 'idle' && (
          <IconButton
            place="composer"
            icon={icons.microphone}
            label="Voice input"
            disabled={isConnecting}
            onClick={andBack(startRecording)}
          />
        )}
        {voiceState === 'recording' && (
          <>
            <span role="status">
              <StatusDot state="error" size={8} pulsing />
              Recording...
            </span>
            <IconButton
              place="composer"
              icon={icons.close}
              label="Cancel recording"
              onClick={andBack(cancelRecording)}
            />
            <IconButton
              place="composer"
              tone="accent"
              icon={icons.check}
              weight="bold"
              label="Confirm recording"
              onClick={andBack(stopRecording)}
            />
          </>
        )}
        {voiceState === 'transcribing' && (
          <>
            <span role="status">Transcribing...</span>
            <IconButton place="composer" icon={Spinner} label="Transcribing" disabled />
          </>
        )}
      </motion.span>
    </AnimatePresence>
  )
}
