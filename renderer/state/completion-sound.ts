/** Tells users who look elsewhere that an answer is there. */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { useThemeStore } from './theme.ts'

const NOTES_HZ = [659, 988]
const NOTE_SECONDS = 0.14

/**
 * The setting is checked first, so with sound off the main process is not even asked.
 */
export async function playNotificationIfHidden(tarvio: Pick<TarvioBridge, 'isVisible'>): Promise<void> {
  if (!useThemeStore.getState().soundEnabled) return
  try {
    if (!(await tarvio.isVisible())) await playNotes()
  } catch (error) {
    console.warn('[tarvio] the notification sound could not be played:', error)
  }
}

async function playNotes() {
  const context = new AudioContext()
  const volume = new GainNode(context, { gain: 0 })
  volume.connect(context.destination)
  // With two notes the second starts 0.14 s after the first, which sounds for 0.28 s, so they
  // overlap.
  const ended = NOTES_HZ.map((frequency, index) => {
    const start = context.currentTime + index * NOTE_SECONDS
    const note = new OscillatorNode(context, { frequency })
    note.connect(volume)
    volume.gain.setValueAtTime(0.4, start)
    // An exponential ramp cannot reach 0, hence the tiny end value.
    volume.gain.exponentialRampToValueAtTime(0.001, start + NOTE_SECONDS * 2)
    note.start(start)
    note.stop(start + NOTE_SECONDS * 2)
    return new Promise((resolve) => note.addEventListener('ended', resolve))
  })
  // Closing the context earlier would cut off notes that are still sounding.
  await Promise.all(ended)
  await context.close()
}
