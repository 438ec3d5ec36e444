import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat, json, startOutside } from '../fakes/outside.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const note = { title: 'Flat In Lisbon', summary: '[[Ada]] found a flat in [[Lisbon]].', wikilinks: ['Ada', 'Lisbon'] }
const theme = { title: 'Moving To Lisbon', synthesis: 'Ada is moving.', entities: ['Lisbon'] }

/**
 * A prompt with `<conversation>` gets the note, even if it holds keys too; one with
 * `conversation_key:` lines gets the theme; all others get the plain sentence. The theme must name
 * the keys that the app itself sent, so they are read from the prompt.
 */
const answer: Answer = (call, response) => {
  const prompt = (call.body as { messages: { content: string }[] }).messages[0]!.content
  // The `m` flag lets `^` and `$` match at each line: the lines `conversation_key: a` and
  // `conversation_key: b` give `['a', 'b']`.
  const source_keys = Array.from(prompt.matchAll(/^conversation_key: (.*)$/gm), ([, key]) => key)
  const reply = prompt.includes('<conversation>') ? note : source_keys.length > 0 ? { ...theme, source_keys } : null
  return chat([reply ? JSON.stringify(reply) : 'A quiet week.'])(call, response)
}

test('what three agents talked about is kept when the app ends, and becomes a theme of which the diary tells', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  outside.on('GET api.openai.com/v1/models', json({ data: [{ id: 'gpt-4o' }] }))
  outside.on('POST api.openai.com/v1/chat/completions', answer)
  const device = new Device(t)
  device.signIn()
  const account = join(device.home, '.tarvio/users/user_1')
  for (const agent of ['scout', 'writer', 'clerk']) {
    mkdirSync(join(account, 'agents', agent), { recursive: true })
    const lines = ['user', 'assistant', 'user'].map((role) => JSON.stringify({ role, content: 'A flat. '.repeat(20) }))
    writeFileSync(join(account, 'agents', agent, 'transcript.jsonl'), `${lines.join('\n')}\n`)
  }
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  const first = device.launch([], environment)
  const page = await findWindow(t, '/')
  await page.getByRole('button', { name: 'Add API' }).waitFor()
  const added = await page.evaluate(() =>
    tarvio.customApiAdd({
      name: 'OpenAI',
      apiKey: 'sk-x',
      baseUrl: 'https://api.openai.com/v1',
      providerType: 'openai-compatible',
      modelId: 'gpt-4o',
    }),
  )
  assert.partialDeepStrictEqual(added, { ok: true })
  // The exit code would be null if the signal had killed the process, so 0 shows that the app
  // ended by itself.
  assert.equal((await first.terminate()).exitCode, 0)

  // An interval of 0.0005 hours is 1.8 seconds, and a gap of 0.0001 hours is 0.36 seconds.
  device.launch([], {
    ...environment,
    TARVIO_DREAM_ENABLED: '1',
    TARVIO_DREAM_INTERVAL_HOURS: '0.0005',
    TARVIO_DREAM_MIN_GAP_HOURS: '0.0001',
    TARVIO_DREAM_PROMOTE_THRESHOLD: '0',
    TARVIO_DREAM_MIN_RECALL: '0',
    TARVIO_DREAM_MIN_UNIQUE_QUERIES: '0',
  })
  await device.waitForLog('dream-scheduler: tick finished')
  const diary = readFileSync(join(account, 'user/DREAMS.md'), 'utf8')
  // Without the `m` flag `^` means the start of the file, so this entry has to be the first thing
  // in it.
  assert.match(diary, /^\n## .*\n\nA quiet week\.\n\n\*\*What's new:\*\* Moving To Lisbon\n/)
})
