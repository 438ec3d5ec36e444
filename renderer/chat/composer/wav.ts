/** Recordings as the recogniser wants them: one channel of 16-bit samples. */
import { readAsDataUrl } from '../file-attachments.ts'

const SAMPLE_RATE = 16_000
const HEADER_BYTES = 44
const INTEGER_PCM = 1

/** Fails when the recording cannot be decoded. */
export async function blobToWavBase64(recording: Blob): Promise<string> {
  const decoder = new OfflineAudioContext(1, 1, SAMPLE_RATE) // decodes to its own rate, and needs no loudspeaker
  const decoded = await decoder.decodeAudioData(await recording.arrayBuffer())
  const wav = new Blob([encodeWav(decoded.getChannelData(0), SAMPLE_RATE)])
  const dataUrl = await readAsDataUrl(wav)
  return dataUrl.slice(dataUrl.indexOf(',') + 1)
}

export function encodeWav(samples: Float32Array, sampleRate: number): ArrayBuffer {
  const dataBytes = samples.length * 2
  const wav = new DataView(new ArrayBuffer(HEADER_BYTES + dataBytes))
  writeString(wav, 0, 'RIFF')
  wav.setUint32(4, HEADER_BYTES - 8 + dataBytes, true)
  writeString(wav, 8, 'WAVE')
  writeString(wav, 12, 'fmt ')
  wav.setUint32(16, 16, true) // bytes of this part
  wav.setUint16(20, INTEGER_PCM, true)
  wav.setUint16(22, 1, true) // channels
  wav.setUint32(24, sampleRate, true)
  wav.setUint32(28, sampleRate * 2, true) // bytes per second
  wav.setUint16(32, 2, true) // bytes per sample of all channels
  wav.setUint16(34, 16, true) // bits per sample
  writeString(wav, 36, 'data')
  wav.setUint32(40, dataBytes, true)
  for (const [index, sample] of samples.entries()) {
    const within = Math.max(-1, Math.min(1, sample))
    wav.setInt16(HEADER_BYTES + index * 2, within * (within < 0 ? 0x8000 : 0x7fff), true)
  }
  return wav.buffer
}

function writeString(bytes: DataView, offset: number, text: string): void {
  for (let index = 0; index < text.length; index++) bytes.setUint8(offset + index, text.charCodeAt(index))
}
