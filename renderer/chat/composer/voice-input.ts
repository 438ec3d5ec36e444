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
  /** Those that could not be turned into text: nobody says all that a second time. */
  unreadTakes: readonly Blob[]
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
      const others = get().unreadTakes.filter((take) => take !== recording)
      const othersError = others.length > 0 ? get().voiceError : null
      set({ voiceState: 'transcribing', voiceError: null, unreadTakes: others })
      const fail = (voiceError: string) => set({ voiceState: 'idle', voiceError, unreadTakes: [...others, recording] })
      try {
        const { error, transcript } = await transcribeAudio(await toWavBase64(recording))
        if (error !== null) return fail(error)
        if (transcript) heard(transcript)
        end(othersError ?? (transcript ? null : 'No words were heard.'))
      } catch (error) {
        fail(`Voice failed: ${errorMessage(error)}`)
      }
    }

    return {
      voiceState: 'idle',
      voiceError: null,
      unreadTakes: [],
      async readAgain() {
        const { voiceState, unreadTakes } = get()
        if (voiceState !== 'idle') return
        for (const take of unreadTakes) await transcribe(take)
      },
      async startRecording() {
        // The user may press again before the system has asked about the microphone.
        if (isStarting || get().voiceState !== 'idle') return
        isStarting = true
        isCancelled = false
        if (get().unreadTakes.length === 0) set({ voiceError: null })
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
