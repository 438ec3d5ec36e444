/** Reads an answer of the chat aloud, with Google Cloud's voices and a key of the environment. */

import { isRecord } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { outsideAddress } from '../outside-address.ts'

const SPEECH_ADDRESS = 'https://texttospeech.googleapis.com/v1/text:synthesize'
const VOICE = { languageCode: 'en-US', name: 'en-US-Wavenet-D' }
const AUDIO = { audioEncoding: 'MP3', speakingRate: 1, pitch: 0 }
/** The service refuses more. */
const MAX_TEXT_BYTES = 5_000
const MAX_WAIT_MS = 60_000

type Dependencies = { environment: NodeJS.ProcessEnv; fetch: typeof globalThis.fetch }

/** Answers an MP3 as a data address, and fails with a sentence for the user. */
export async function textToSpeech(text: string, { environment, fetch }: Dependencies): Promise<string> {
  const key = environment.GOOGLE_API_KEY || environment.GEMINI_API_KEY
  if (!key) throw new Error('No Google API key configured (set GOOGLE_API_KEY or GEMINI_API_KEY)')
  const speakable = toSpeakableText(text)
  if (!speakable) throw new Error('No speakable text')

  const response = await fetch(`${outsideAddress(SPEECH_ADDRESS)}?key=${encodeURIComponent(key)}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ input: { text: speakable }, voice: VOICE, audioConfig: AUDIO }),
    signal: AbortSignal.timeout(MAX_WAIT_MS),
  })
  if (!response.ok) throw new Error(describeRefusal(response.status, await response.text()))
  const answer: unknown = await response.json()
  if (!isRecord(answer) || typeof answer['audioContent'] !== 'string') throw new Error('TTS API error: no audio came')
  return `data:audio/mp3;base64,${answer['audioContent']}`
}

/** Code, pictures and marks are nothing to listen to; of a link its text is. */
function toSpeakableText(markdown: string): string {
  const text = markdown
    .replace(/```[\s\S]*?```/g, '')
    .replace(/`[^`]+`/g, '')
    .replace(/!\[[^[\]]*\]\([^)]*\)/g, '')
    .replace(/\[([^[\]]*)\]\([^)]*\)/g, '$1')
    .replace(/#{1,6}\s/g, '')
    .replace(/[*_~]/g, '')
    .replace(/\n{3,}/g, '\n\n')
  // Read as a stream, a character at the end that is cut through is left out.
  return new TextDecoder().decode(Buffer.from(text.trim()).subarray(0, MAX_TEXT_BYTES), { stream: true })
}

function describeRefusal(status: number, answer: string): string {
  if (status === 403 || answer.includes('not enabled') || answer.includes('permission')) {
    return 'TTS requires Google Cloud Text-to-Speech API to be enabled on your Google Cloud project. A Gemini-only API key may not have access.'
  }
  return `TTS API error: ${status} ${cutText(answer, 200)}`
}
