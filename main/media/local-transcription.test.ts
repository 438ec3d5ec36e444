/*
 * Checks local transcription with small shell scripts in place of the real recognisers. The
 * scripts echo their arguments and the recording, so a transcript shows what the recogniser was
 * given. Each test has its own temporary home folder, so a model added in one is not found in the
 * next.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakePrograms } from '../../test/fakes/local-programs.ts'
import { transcribeAudioLocally } from './local-transcription.ts'

let homeFolder: string
let programs: FakePrograms
beforeEach(() => {
  homeFolder = mkdtempSync(join(tmpdir(), 'tarvio-transcription-'))
  programs = new FakePrograms(homeFolder)
})
afterEach(() => rmSync(homeFolder, { recursive: true }))

const transcribe = () => transcribeAudioLocally(btoa('sound'), { homeFolder, programs, log: () => {} })
/**
 * An empty file is enough, since the code under test only asks whether the model exists.
 */
function addModel(name: string) {
  const folder = join(homeFolder, '.local/share/whisper')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, name), '')
}

test('what is missing is named with the way to install it', async () => {
  assert.match((await transcribe()).error!, /^Whisper not found\. Install /)
  programs.install('whisper-cli')
  const { error } = await transcribe()
  assert.match(error!, /^Whisper model not found\. Download with:\nmkdir -p ~\/\.local\/share\/whisper && curl -L -o /)
})

test('a recording is recognised in the language of the model, and deleted', async () => {
  // Here $4 is the recording, $5 and $6 are options and $7 is the language. The final [1] must
  // survive: only timestamps are cut out, not everything in brackets.
  programs.install('whisper-cli', `echo "[00:00.000 --> 00:02.500]  $(cat "$4") $7 $5 $6 [1]"`)
  addModel('ggml-base.en.bin')
  assert.deepEqual(await transcribe(), { error: null, transcript: 'sound en --no-timestamps -l [1]' })
  // Both models now exist, and the one for every language wins.
  addModel('ggml-tiny.bin')
  assert.deepEqual(await transcribe(), { error: null, transcript: 'sound auto --no-timestamps -l [1]' })
  // The script notes the path of its recording, so that the test can see it deleted after a
  // failure too.
  programs.install('whisper-cli', `echo "$4" > "$HOME/recording"; echo loading >&2; echo "error: bad file" >&2; exit 3`)
  const error = 'Transcription failed: error: bad file'
  assert.deepEqual(await transcribe(), { error, transcript: null })
  assert.equal(existsSync(readFileSync(join(homeFolder, 'recording'), 'utf8').trim()), false)
})

test('of a silent recording nothing is written down', async () => {
  programs.install('whisper-cli', 'echo " [BLANK_AUDIO]"')
  addModel('ggml-tiny.bin')
  assert.deepEqual(await transcribe(), { error: null, transcript: '' })
})

test('the other recogniser writes its text into a file', async () => {
  // For this program $1 is the recording and $7 the output folder. The line break inside the text
  // must become one space.
  programs.install('whisper', `echo progress; printf " $(cat "$1")\\n $2 $3 \\n" > "$7/voice.txt"`)
  assert.deepEqual(await transcribe(), { error: null, transcript: 'sound --model tiny' })
})

test('a recogniser gets more time for a long recording', async () => {
  programs.install('whisper')
  const timeouts: number[] = []
  programs.run = async (_program, _args, timeoutMs) => {
    timeouts.push(timeoutMs)
    return { ok: true, output: 'Hello' }
  }
  // 320,000 bytes at 32 for each millisecond last 10,000 ms; with the fixed 30,000 that makes
  // 40,000.
  const tenSeconds = btoa('\0'.repeat(320_000))
  await transcribeAudioLocally(tenSeconds, { homeFolder, programs, log: () => {} })
  assert.deepEqual(timeouts, [40_000])
})
