/** The overlay as its user feels it while an answer is written: how long frames take, and how soon a key shows. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { Answer } from '../test/fakes/outside.ts'

/** Of the page. */
declare const seen: { frames: number[]; keys: number[]; saves: number }
declare const requestAnimationFrame: (run: (now: number) => void) => void
declare const document: { dispatchEvent(event: { detail?: unknown }): boolean }

export const MODEL = 'POST api.openai.com/v1/chat/completions'
export const CHUNKS = 3_000
export const ANSWER_MS = 3_000

/** Looking for names and roles would read the whole page again and again, while its own speed is measured. */
const COMPOSER = 'textarea'

export const PARTS = [
  'The **short** answer is yes. See [the guide](https://example.com/a.b) for the rest, which is longer than a line.',
  'Take these:\n\n- flour, 500 g\n- water, 3.5 dl\n- a little salt\n\nThen wait until it has risen.',
  '```ts\nexport const double = (figure: number) => figure * 2 // as before\n```',
]

/** Every kind of text, in small pieces at an even pace. */
export function streamAnswer(duration: number): Answer {
  const text = `${PARTS.join('\n\n')}\n\n`.repeat(100)
  const event = (choice: object) => `data: ${JSON.stringify({ id: '1', choices: [{ index: 0, ...choice }] })}\n\n`
  return async (_call, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const startedAt = performance.now()
    for (let sent = 0; sent < CHUNKS; await wait(1)) {
      const due = Math.min(CHUNKS, Math.ceil(((performance.now() - startedAt) / duration) * CHUNKS))
      for (; sent < due; sent++) response.write(event({ delta: { content: text.slice(sent * 4, sent * 4 + 4) } }))
    }
    response.end(`${event({ delta: {}, finish_reason: 'stop' })}data: [DONE]\n\n`)
  }
}

/** The page notes how long its frames take, how soon keys show, and what it saves. */
export async function watch(page: Page) {
  await page.evaluate(() => {
    Object.assign(globalThis, { seen: { frames: [], keys: [], saves: 0 } })
    let before = performance.now()
    const frame = (now: number) => {
      seen.frames.push(now - before)
      before = now
      requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
    new PerformanceObserver((list) => {
      for (const { name, duration } of list.getEntries()) if (name === 'keydown') seen.keys.push(duration)
    }).observe({ type: 'event', durationThreshold: 16 } as never)
    const dispatch = document.dispatchEvent.bind(document)
    document.dispatchEvent = (event) => {
      if (`${event.detail}`.includes('tarvio:chat-save-message')) seen.saves++
      return dispatch(event)
    }
  })
}

export async function observe(page: Page, run: () => Promise<void>) {
  await page.evaluate(() => Object.assign(seen, { frames: [], keys: [], saves: 0 }))
  await run()
  const { frames, keys, saves } = await page.evaluate(() => seen)
  const share = (values: number[], part: number) =>
    inMs(values.toSorted((one, other) => one - other)[Math.floor(values.length * part)] ?? 0)
  return { frame: share(frames, 0.99), key: share(keys, 0.9), saves }
}

export const inMs = (figure: number) => `${figure.toFixed(0)} ms`

export async function ask(page: Page, meanwhile = async () => {}) {
  await page.locator(COMPOSER).fill('Go on')
  await page.keyboard.press('Enter')
  const interrupt = page.locator('[title="Stop current task"]')
  await interrupt.waitFor()
  await meanwhile()
  await interrupt.waitFor({ state: 'detached' })
}

export async function type(page: Page) {
  await page.locator(COMPOSER).focus()
  for (const endsAt = performance.now() + ANSWER_MS; performance.now() < endsAt; await wait(80)) {
    await page.keyboard.type('a')
  }
}
