/*
 * Inserts a short word key by key into a field of the page and answers the median time from an
 * insertion until just after the next frame.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { medianOf } from './figure.ts'

/** How long it takes until the page shows a key. */
export async function typeInto(page: Page, field: string): Promise<string> {
  await page.locator(field).waitFor()
  const times: number[] = []
  for (const key of 'helps') {
    // The timeout is set within the frame callback, so it fires only after that callback has
    // ended.
    const time = await page.evaluate<number>(`new Promise((resolve) => {
      document.querySelector('${field}').focus()
      const startedAt = performance.now()
      document.execCommand('insertText', false, '${key}')
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - startedAt)))
    })`)
    times.push(time)
    await wait(150) // as one types
  }
  return medianOf(times)
}
