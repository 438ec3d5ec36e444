/** One message of the page is read aloud at a time. */
import { create, type StoreApi } from 'zustand'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'

type Player = Pick<HTMLAudioElement, 'play' | 'pause' | 'addEventListener'>
type Dependencies = {
  bridge: Pick<TarvioBridge, 'textToSpeech'>
  sessions: Pick<StoreApi<{ tabs: { messages: { id: string }[] }[] }>, 'subscribe'>
  createPlayer: (address: string) => Player
}

type Speech = {
  /** From the click on, also while the speech is still being made. */
  speakingMessageId: string | null
  /** Why the last one was not read. */
  failure: { messageId: string; reason: string } | null
  speak(messageId: string, text: string): Promise<void>
  stop(): void
}

export function createSpeech({ bridge, sessions, createPlayer }: Dependencies) {
  const useSpeech = create<Speech>((set, get) => {
    let currentAudio: Player | undefined
    /** A speech that is no longer wanted finds another one here, or none. */
    let currentRequest: symbol | undefined

    return {
      speakingMessageId: null,
      failure: null,
      async speak(messageId, text) {
        get().stop()
        const request = Symbol(messageId)
        currentRequest = request
        set({ speakingMessageId: messageId })
        const end = (failure: Speech['failure'] = null) => {
          if (currentRequest !== request) return
          get().stop()
          set({ failure })
        }
        try {
          const address = await bridge.textToSpeech(text)
          if (currentRequest !== request) return
          currentAudio = createPlayer(address)
          currentAudio.addEventListener('ended', () => end())
          currentAudio.addEventListener('error', () => end({ messageId, reason: 'The speech could not be played.' }))
          await currentAudio.play()
        } catch (error) {
          end({ messageId, reason: errorMessage(error) })
        }
      },
      stop() {
        currentAudio?.pause()
        currentAudio = undefined
        currentRequest = undefined
        set({ speakingMessageId: null, failure: null })
      },
    }
  })
  // With its message the button that stops it has gone.
  sessions.subscribe(({ tabs }, before) => {
    const { speakingMessageId, stop } = useSpeech.getState()
    if (!speakingMessageId || tabs === before.tabs) return
    if (!tabs.some(({ messages }) => messages.some(({ id }) => id === speakingMessageId))) stop()
  })
  return useSpeech
}
