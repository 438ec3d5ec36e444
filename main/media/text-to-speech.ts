/** Reads an answer of the chat aloud, with Google Cloud's voices and a key of the environment. */
import { isRecord } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { outsideAddress } from '../outside-address.ts'
import { findSpeechLanguage } from './speech-language.ts'

const SPEECH_ADDRESS = 'https://texttospeech.googleapis.com/v1/text:synthesize'
const ENGLISH = { languageCode: 'en-US', name: 'en-US-Wavenet-D' }
const AUDIO = { audioEncoding: 'MP3', speakingRate: 1, pitch: 0 }
/** The service refuses more at once. */
const MAX_TEXT_BYTES = 5_000
const TO_LAST_SENTENCE = /^.*(?:[.!?…]\s|\n|[。！？])/s
const TO_LAST_WORD = /^.*\s/s
const MAX_WAIT_MS = 60_000

type Dependencies = { environment: NodeJS.ProcessEnv; fetch: typeof globalThis.fetch }

/** Answers an MP3 as a data address, and fails with a sentence for the user. */
export async function textToSpeech(text: string, { environment, fetch }: Dependencies): Promise<string> {
  const key = environment.GOOGLE_API_KEY || environment.GEMINI_API_KEY
  if (!key) throw new Error('No Google API key configured (set GOOGLE_API_KEY or GEMINI_API_KEY)')
  const speakable = toSpeakableText(text)
  if (!speakable) throw new Error('No speakable text')

  const languageCode = findSpeechLanguage(speakable)
  const voice = languageCode === ENGLISH.languageCode ? ENGLISH : { languageCode } // the service has a usual one for each
  const read = async (part: string) => {
    const response = await fetch(`${outsideAddress(SPEECH_ADDRESS)}?key=${encodeURIComponent(key)}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ input: { text: part }, voice, audioConfig: AUDIO }),
      signal: AbortSignal.timeout(MAX_WAIT_MS),
    })
    if (!response.ok) throw new Error(describeRefusal(response.status, await response.text()))
    const answer: unknown = await response.json()
    if (!isRecord(answer) || typeof answer['audioContent'] !== 'string') throw new Error('TTS API error: no audio came')
    return Buffer.from(answer['audioContent'], 'base64')
  }
  const parts = await Promise.all(cutIntoParts(speakable).map(read))
  return `data:audio/mp3;base64,${Buffer.concat(parts).toString('base64')}` // one MP3 goes on where another ends
}

/** Code, pictures and marks are nothing to listen to; of a link its text is. */
function toSpeakableText(markdown: string): string {
  return markdown
    .replace(/```[\s\S]*?```/g, '')
    .replace(/`[^`]+`/g, '')
    .replace(/!\[[^[\]]*\]\([^)]*\)/g, '')
    .replace(/\[([^[\]]*)\]\([^)]*\)/g, '$1')
    .replace(/#{1,6}\s/g, '')
    .replace(/[*_~]/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Between sentences, or at least between words. */
function cutIntoParts(text: string): string[] {
  const parts: string[] = []
  for (let start = 0; start < text.length; start += parts.at(-1)!.length) {
    const bytes = Buffer.from(text.slice(start, start + MAX_TEXT_BYTES))
    // Read as a stream, a character at the end that is cut through is left out.
    const fitting = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes.subarray(0, MAX_TEXT_BYTES), {
      stream: true,
    })
    const isRest = start + fitting.length === text.length
    parts.push(isRest ? fitting : (TO_LAST_SENTENCE.exec(fitting) ?? TO_LAST_WORD.exec(fitting) ?? [fitting])[0])
  }
  return parts.filter((part) => part.trim())
}

function describeRefusal(status: number, answer: string): string {
  if (status === 403 || answer.includes('not enabled') || answer.includes('permission')) {
    return 'TTS requires Google Cloud Text-to-Speech API to be enabled on your Google Cloud project. A Gemini-only API key may not have access.'
  }
  return `TTS API error: ${status} ${cutText(answer, 200)}`
}
