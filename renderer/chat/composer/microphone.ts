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
    recorder.onstop = () => resolve(new Blob(chunks, { type }))
    recorder.onerror = () => reject(new Error('The recorder failed'))
  }).finally(() => {
    for (const track of stream.getTracks()) track.stop()
  })
  recorder.start()
  return { recording, stop: () => recorder.state === 'recording' && recorder.stop() }
}
