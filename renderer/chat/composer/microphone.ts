/** One recording of the user's voice. */
export type VoiceTake = {
  /** What was recorded until the take was stopped; fails when the recorder does. */
  recording: Promise<Blob>
  stop(): void
}

const OPUS = 'audio/webm;codecs=opus'

/** Fails when the microphone is refused, or when there is none. */
export async function recordVoice(): Promise<VoiceTake> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const type = MediaRecorder.isTypeSupported(OPUS) ? OPUS : 'audio/webm'
  const recorder = new MediaRecorder(stream, { mimeType: type })
  const chunks: Blob[] = []
  recorder.ondataavailable = ({ data }) => chunks.push(data)
  const recording = new Promise<Blob>((resolve, reject) => {
    let hasFailed = false
    recorder.onerror = () => {
      hasFailed = true // it stops next, and hands over what it has
    }
    recorder.onstop = () => {
      const spoken = new Blob(chunks, { type })
      if (hasFailed && !spoken.size) reject(new Error('The recorder failed'))
      else resolve(spoken)
    }
  }).finally(() => {
    for (const track of stream.getTracks()) track.stop()
  })
  const stop = () => recorder.state === 'recording' && recorder.stop()
  // When the microphone is unplugged, the recorder goes on without a sound.
  for (const track of stream.getTracks()) track.onended = stop
  recorder.start()
  return { recording, stop }
}
