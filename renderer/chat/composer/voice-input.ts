/** Speaking instead of typing: a take is recorded, turned into text by the main process and added to the draft. */
import { create } from 'zustand'
import type { DesktopServicesBridge } from '../../../window-bridge/desktop-services-bridge.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { VoiceTake } from './microphone.ts'

type VoiceState = 'idle' | 'recording' | 'transcribing'

type VoiceInput = {
  voiceState: VoiceState
  /** Why the last take came to nothing. */
  voiceError: string | null
  /** The last take, while it could not be turned into text: nobody says all that a second time. */
  unreadTake: Blob | null
  /** Once more, as after the recogniser was installed. */
  readAgain(): Promise<void>
  startRecording(): Promise<void>
  /** The take is turned into text. */
  stopRecording(): void
  /** The take is thrown away. */
  cancelRecording(): void
}

type Dependencies = {
  recordVoice: () => Promise<VoiceTake>
  toWavBase64: (recording: Blob) => Promise<string>
  transcribeAudio: DesktopServicesBridge['transcribeAudio']
  heard: (transcript: string) => void
}

export function createVoiceInput({ recordVoice, toWavBase64, transcribeAudio, heard }: Dependencies) {
  let take: VoiceTake | undefined
  let isStarting = false
  let isCancelled = false

  return create<VoiceInput>((set, get) => {
    const end = (voiceError: string | null = null) => set({ voiceState: 'idle', voiceError })

    async function transcribe(recording: Blob) {
      set({ voiceState: 'transcribing', voiceError: null, unreadTake: null })
      const fail = (voiceError: string) => set({ voiceState: 'idle', voiceError, unreadTake: recording })
      try {
        const { error, transcript } = await transcribeAudio(await toWavBase64(recording))
        if (error !== null) return fail(error)
        if (transcript) heard(transcript)
        end(transcript ? null : 'No words were heard.')
      } catch (error) {
        fail(`Voice failed: ${errorMessage(error)}`)
      }
    }

    return {
      voiceState: 'idle',
      voiceError: null,
      unreadTake: null,
      async readAgain() {
        const { voiceState, unreadTake } = get()
        if (voiceState === 'idle' && unreadTake) await transcribe(unreadTake)
      },
      async startRecording() {
        // The user may press again before the system has asked about the microphone.
        if (isStarting || get().voiceState !== 'idle') return
        isStarting = true
        isCancelled = false
        if (!get().unreadTake) set({ voiceError: null })
        try {
          take = await recordVoice()
        } catch (error) {
          const isMissing = error instanceof Error && error.name === 'NotFoundError'
          return end(isMissing ? 'No microphone was found.' : 'Microphone permission denied.')
        } finally {
          isStarting = false
        }
        set({ voiceState: 'recording' })
        take.recording.then(
          (recording) => (isCancelled || !recording.size ? set({ voiceState: 'idle' }) : transcribe(recording)),
          () => end('Recording failed.'),
        )
      },
      stopRecording: () => take?.stop(),
      cancelRecording() {
        isCancelled = true
        take?.stop()
      },
    }
  })
}
