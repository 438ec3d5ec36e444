/*
 * Replays recorded output of Codex and Gemini through the real translators and a watch on a mocked
 * clock. After each line, time passes without output; the line is kept only if the watch has not
 * reported a standstill by then.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { CodexTranslator } from '../output/codex-translator.ts'
import { GeminiTranslator } from '../output/gemini-translator.ts'
import { SilenceWatch } from './silence-watch.ts'

const RECORDINGS = join(import.meta.dirname, '../../../test/fakes/cli-recordings')

for (const [program, Translator] of Object.entries({ codex: CodexTranslator, gemini: GeminiTranslator })) {
  test(`${program} may be silent for as long as a tool works, and otherwise for five minutes`, (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const translator = new Translator()
    let isStill = false
    const watch = new SilenceWatch(() => {
      isStill = true
    })
    const recording = readFileSync(join(RECORDINGS, program, 'mcp-tool.jsonl'), 'utf8').trim()
    const allowed = recording.split('\n').map((line) => {
      isStill = false
      translator.translate(line)
      watch.hear(translator)
      t.mock.timers.tick(3_600_000) // as a Mac counts a sleep
      assert.equal(isStill, false)
      // These are 29 steps of ten seconds, 290 in all. The single jump of an hour must not set off
      // the watch, but afterwards these steps must, unless a tool is at work.
      for (let seconds = 10; seconds < 300; seconds += 10) t.mock.timers.tick(10_000)
      return isStill ? '' : line
    })
    assert.match(allowed.join(''), /^\{"type":"(?:item\.started|tool_use)"[^\n]*$/)
    watch.end()
  })
}
