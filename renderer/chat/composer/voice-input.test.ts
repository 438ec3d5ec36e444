/*
 * Checks the voice store and the WAV encoder without a real microphone or recogniser.
 * `openMicrophone` builds a store on fake dependencies, whose takes and answers each test chooses,
 * and collects the texts that come out. A test starts a take, ends it and waits with `until` for
 * the state it expects, because reading a take goes on after `stopRecording` has returned.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Transcription } from '../../../window-bridge/desktop-services.ts'
import { createVoiceInput } from './voice-input.ts'
import { encodeWav } from './wav.ts'

const words = new Blob(['words'])
const hello: Transcription = { error: null, transcript: 'Hello' }

/** A microphone whose takes hold what the test says; a take that is an error breaks the recorder. */
function openMicrophone({ refusal = '', take = words as Blob | Error, answer = () => hello } = {}) {
  const heard: string[] = []
  let started = 0
  const voice = createVoiceInput({
    async recordVoice() {
      started++
      if (refusal) throw new DOMException('', refusal)
      const { promise: recording, resolve, reject } = Promise.withResolvers<Blob>()
      // `slice` makes a new Blob for each take. The store tells unread takes apart by identity, so
      // one shared Blob would make two kept takes look like the same one.
      return { recording, stop: () => (take instanceof Error ? reject(take) : resolve(take.slice())) }
    },
    toWavBase64: async (recording) => recording.text(),
    transcribeAudio: async () => answer(),
    heard: (transcript) => void heard.push(transcript),
  })
  const until = (state: string) =>
    new Promise<void>((resolve) => {
      // A subscriber hears of later changes only, so a state that is there already has to be
      // checked first, or the wait would not end.
      if (voice.getState().voiceState === state) resolve()
      voice.subscribe(({ voiceState }) => voiceState === state && resolve())
    })
  return { voice, heard, until, started: () => started }
}

test('a take becomes text, and a second press while the system asks about the microphone starts no other', async () => {
  const { voice, heard, until, started } = openMicrophone()
  const { startRecording, stopRecording } = voice.getState()
  // The second call comes before the first has got its microphone, while the state is still idle;
  // the store's own starting flag must hold it back. The call during transcribing below is held
  // back by the state instead.
  await Promise.all([startRecording(), startRecording()])
  stopRecording()
  await until('transcribing')
  await startRecording()
  await until('idle')
  assert.deepEqual(heard, ['Hello'])
  assert.equal(started(), 1)
})

const missing: Transcription = { error: 'Whisper not found.', transcript: null }
/**
 * A refused microphone leaves no take, so the later `stopRecording` has nothing to stop. An empty
 * take ends without an error, unlike one that was read and held no words.
 */
const outcomes: [outcome: string, microphone: Parameters<typeof openMicrophone>[0], error: string | null][] = [
  ['the microphone is refused', { refusal: 'NotAllowedError' }, 'Microphone permission denied.'],
  ['there is no microphone', { refusal: 'NotFoundError' }, 'No microphone was found.'],
  ['nothing was recorded', { take: new Blob([]) }, null],
  ['the recorder breaks', { take: new Error() }, 'Recording failed.'],
  ['there is no recogniser', { answer: () => missing }, 'Whisper not found.'],
  ['nobody spoke', { answer: () => ({ error: null, transcript: '' }) }, 'No words were heard.'],
]

for (const [outcome, microphone, error] of outcomes) {
  test(`a take comes to nothing when ${outcome}`, async () => {
    const { voice, heard, until } = openMicrophone(microphone)
    await voice.getState().startRecording()
    voice.getState().stopRecording()
    await until('idle')
    assert.equal(voice.getState().voiceError, error)
    assert.deepEqual(heard, [])
  })
}

test('takes that could not be read are kept until they can be, also beside later ones', async () => {
  // One answer is used up per reading. The four takes below use the first three, as the cancelled
  // one is never read; the first `readAgain` uses the next two and the second the last.
  const first: Transcription = { error: null, transcript: 'First' }
  const answers: Transcription[] = [missing, missing, hello, missing, first, hello]
  const { voice, heard, until } = openMicrophone({ answer: () => answers.shift()! })
  const { startRecording, stopRecording, cancelRecording, readAgain } = voice.getState()
  for (const end of [stopRecording, cancelRecording, stopRecording, stopRecording]) {
    await startRecording()
    end()
    await until('idle')
  }
  // The last take was read, yet the error stays, because two earlier takes are still waiting.
  assert.deepEqual([heard, voice.getState().voiceError], [['Hello'], 'Whisper not found.'])
  // The first waiting take fails again and goes to the end of the list, then the other gives
  // "First". One take is left, and with it the error.
  await readAgain()
  assert.equal(voice.getState().voiceError, 'Whisper not found.')
  await readAgain()
  // With no takes left this must do nothing: the answers are used up, and another reading would
  // fail and set an error.
  await readAgain()
  assert.deepEqual([heard, voice.getState().voiceError], [['Hello', 'First', 'Hello'], null])
})

test('a cancelled take is thrown away, and the next one is not', async () => {
  const { voice, heard, until } = openMicrophone()
  const { startRecording, stopRecording, cancelRecording } = voice.getState()
  // Cancelling sets a flag that the next start has to clear, or the second take would be lost too.
  for (const end of [cancelRecording, stopRecording]) {
    await startRecording()
    end()
    await until('idle')
  }
  assert.deepEqual(heard, ['Hello'])
})

test('samples are stored as 16-bit numbers behind the header of a WAV file', () => {
  const wav = new DataView(encodeWav(new Float32Array([1, -1, 0.5, -0.5, 2, -3, Number.NaN]), 16_000))
  const stored = Array.from({ length: 7 }, (_, index) => wav.getInt16(44 + index * 2, true))
  // Negative samples scale by 32768 and the others by 32767, so both ends fit. 0.5 gives 16383.5,
  // whose fraction is dropped; 2 and -3 are first limited to 1 and -1, and NaN is stored as 0.
  assert.deepEqual(stored, [32767, -32768, 16383, -16384, 32767, -32768, 0])
  // Seven samples of two bytes are 14 bytes of data. With the 44 of the header that makes 58, and
  // the size at offset 4 leaves out the first eight bytes: 50.
  assert.deepEqual([wav.byteLength, wav.getUint32(4, true), wav.getUint32(40, true)], [58, 50, 14])
})
