/** Turns speech into text with a recogniser that the user has installed; the recording never leaves the computer. */
import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { Transcription } from '../../window-bridge/desktop-services.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'

/** A long recording also gets the time that it lasts: nobody says all that a second time. */
const TIMEOUT_MS = 30_000
const WAV_BYTES_PER_MS = 32
const NOT_FOUND =
  process.platform === 'darwin'
    ? 'Whisper not found. Install with: brew install whisper-cpp'
    : 'Whisper not found. Install whisper.cpp to use your voice.'
const MODEL_ADDRESS = 'https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-tiny.bin'
const MODEL_DOWNLOAD = `mkdir -p ~/.local/share/whisper && curl -L -o ~/.local/share/whisper/ggml-tiny.bin ${MODEL_ADDRESS}`
const MODEL_FOLDERS = ['~/.local/share/whisper', '/opt/homebrew/share/whisper-cpp/models']
/** Those for every language come first. */
const MODEL_FILES = [
  ['ggml-tiny.bin', 'ggml-base.bin'],
  ['ggml-tiny.en.bin', 'ggml-base.en.bin'],
]
/** Of a recording without a word, the recogniser says so in brackets. */
const NOT_SPOKEN = /\[[\d:.]+\s*-->\s*[\d:.]+\]\s*|\[BLANK_AUDIO\]/g
/** Recognisers begin a line every few seconds, also within a sentence. */
const LINE_BREAKS = /\s*\n\s*/g

type Dependencies = {
  homeFolder: string
  programs: Pick<LocalPrograms, 'find' | 'findWithLoginShell' | 'run'>
  log: (message: string) => void
}
type Model = { path: string | null; isEnglishOnly: boolean }

/** Takes a WAV file in base64. */
export async function transcribeAudioLocally(wavBase64: string, dependencies: Dependencies): Promise<Transcription> {
  const { homeFolder, programs, log } = dependencies
  const recogniser = await findRecogniser(programs)
  if (!recogniser) return failed(NOT_FOUND)
  const isWhisperCpp = basename(recogniser) === 'whisper-cli'
  const model = findModel(homeFolder)
  const language = model.isEnglishOnly ? 'en' : 'auto'
  if (isWhisperCpp && !model.path) return failed(`Whisper model not found. Download with:\n${MODEL_DOWNLOAD}`)

  log(`Transcribing with: ${recogniser} (model: ${model.path ?? 'default'}, lang: ${language})`)
  const folder = await mkdtemp(join(tmpdir(), 'tarvio-voice-'))
  try {
    const recording = join(folder, 'voice.wav')
    const wav = Buffer.from(wavBase64, 'base64')
    await writeFile(recording, wav)
    const args = isWhisperCpp
      ? ['-m', model.path!, '-f', recording, '--no-timestamps', '-l', language]
      : [
          ...[recording, '--model', 'tiny', ...(model.isEnglishOnly ? ['--language', 'en'] : [])],
          ...['--output_format', 'txt', '--output_dir', folder],
        ]
    const answer = await programs.run(recogniser, args, TIMEOUT_MS + wav.length / WAV_BYTES_PER_MS)
    if (!answer.ok) throw new Error(lastLine(answer.error))
    const textFile = join(folder, 'voice.txt')
    const spoken = existsSync(textFile) ? await readFile(textFile, 'utf8') : answer.output.replace(NOT_SPOKEN, '')
    return { error: null, transcript: spoken.trim().replace(LINE_BREAKS, ' ') }
  } catch (error) {
    log(`Transcription error: ${errorMessage(error)}`)
    return failed(`Transcription failed: ${errorMessage(error)}`)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function findRecogniser(programs: Dependencies['programs']): Promise<string | null> {
  return (
    programs.find('whisper-cli') ??
    programs.find('whisper') ??
    (await programs.findWithLoginShell('whisper-cli')) ??
    (await programs.findWithLoginShell('whisper'))
  )
}

function findModel(homeFolder: string): Model {
  const folders = MODEL_FOLDERS.map((folder) => folder.replace('~', () => homeFolder))
  const paths = MODEL_FILES.flatMap((files) => folders.flatMap((folder) => files.map((file) => join(folder, file))))
  const path = paths.find((candidate) => existsSync(candidate)) ?? null
  return { path, isEnglishOnly: path?.endsWith('.en.bin') ?? false }
}

function failed(error: string): Transcription {
  return { error, transcript: null }
}

/** Before it, programs print their progress and where in their code they were. */
function lastLine(text: string): string {
  return text.trim().split('\n').at(-1)!
}
