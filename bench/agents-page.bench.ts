/** The Agents page of somebody who has very many of them. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTestConfig } from '../main/agents/runtime/run/runtime-fixture.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import type { Figure } from './figure.ts'
import { typeInto } from './typing.ts'
import { withCleanup } from './with-cleanup.ts'

/**
 * Must not be less than ROWS, or the page could never show the number of rows that is waited for.
 */
const AGENTS = 500
const ROWS = 100

export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    // The folders are written before the launch, so that the app finds all of them when it starts.
    for (let number = 0; number < AGENTS; number++) {
      const id = `agent-${number}`
      const folder = join(device.home, '.tarvio/users/user_1/agents', id)
      mkdirSync(folder, { recursive: true })
      // The id and name come after the spread and so replace those of the test config: agent-7 is
      // called "Helps with task 7".
      const config = { ...createTestConfig(), id, name: `Helps with task ${number}` }
      writeFileSync(join(folder, 'config.json'), JSON.stringify(config))
    }
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    // The yardstick is taken first, while the chat is still in view; the clicks below leave it.
    const bare = await typeInto(page, '[aria-label="Message"]')
    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    await page.getByRole('button', { name: 'Agents', exact: true }).click()
    await page.getByLabel('Agents per page').selectOption(`${ROWS}`)
    // Waits for exactly 100 rows, so that typing is not measured on a table that is still being
    // filled or still has another page size.
    await page.waitForFunction(`document.querySelectorAll('tbody tr').length === ${ROWS}`)
    return [
      {
        figure: `a key in the search of the Agents page with ${AGENTS} agents`,
        measured: await typeInto(page, '[placeholder="Search agents…"]'),
        yardstick: 'a key in the empty field of a chat',
        yardstickMeasured: bare,
      },
    ]
  })
}
