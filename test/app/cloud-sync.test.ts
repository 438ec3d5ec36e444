/*
 * Checks that agents travel between computers through a fake of the hosted service, and that users
 * stay apart in it. A computer is a Device with a home folder, and its app can be closed and
 * opened again with what it has stored. Changes are made through the page's own bridge and then
 * looked for in the service, or the other way round. The apps use one DevTools port, so an app is
 * closed before the next one opens.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentPatch } from '../../window-bridge/agent-data.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { HOSTED_USERS, startHostedService } from '../fakes/hosted-service.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { type Cleanup, Device, MAX_WAIT_MS } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const ADA = HOSTED_USERS.ada.id
const BEN = HOSTED_USERS.ben.id

test("an agent and its changes reach the user's other computer, also those made without a connection", async (t) => {
  const service = await startHostedService()
  t.after(() => service.stop())
  const [first, second] = [createComputer(t), createComputer(t)]
  // Undefined until the first agent has arrived, which is why those who ask go on with "?.".
  const inCloud = () => [...service.cloud.of(ADA).agents.values()][0]

  let app = await open(t, first, service.base)
  await app.page.evaluate(async () => {
    await tarvio.spawnAgent({ name: 'Bob', role: 'Cooks', promptToFollow: 'Cook pasta' })
    const [bob] = await tarvio.listAgents()
    await tarvio.updateAgent(bob!.id, { model: 'gpt-5.5', adapterType: 'openai_inprocess' })
  })
  const [made] = await app.page.evaluate(() => tarvio.listAgents())
  // Compared with what the app has stored, not with the model asked for, so both sides are read
  // after the change. Closing before this is true could leave the change behind on the first
  // computer.
  await until(() => inCloud()?.model === made!.model)
  await app.close()

  app = await open(t, second, service.base)
  await until(async () => (await app.page.evaluate(() => tarvio.listAgents())).length === 1)
  const [arrived] = await app.page.evaluate(() => tarvio.listAgents())
  assert.deepEqual([arrived!.model, arrived!.promptToFollow], [made!.model, made!.promptToFollow])
  await app.page.evaluate(change, { name: 'Bobby' })
  await until(() => inCloud()?.name === 'Bobby')
  await app.page.evaluate((id) => tarvio.stopAgent(id), arrived!.id)
  // The template makes a string even of a missing config, so the search works while there is no
  // agent yet.
  await until(() => `${inCloud()?.config}`.includes('"isStopped":true'))
  await app.close()

  app = await open(t, first, service.base)
  // The first computer still holds "Bob", running, and has to take over both changes of the
  // second: the new name and the stop.
  await until(async () => {
    const [bob] = await app.page.evaluate(() => tarvio.listAgents())
    return bob!.name === 'Bobby' && bob!.status === 'stopped'
  })
  await app.close()
  app = await open(t, first, 'http://127.0.0.1:9') // nobody listens there
  await app.page.evaluate(change, { name: 'Robert' })
  await app.close()
  // The new name was given while the service was out of reach, so the cloud still has the old one;
  // the change must now come from what the first computer has kept.
  assert.equal(inCloud()?.name, 'Bobby')
  service.comeLate()
  app = await open(t, first, service.base)
  const { page } = app
  // The page is told again in each round that it is online, since a single event could come before
  // the app is ready to send.
  await until(async () => {
    await page.evaluate("dispatchEvent(new Event('online'))")
    return inCloud()?.name === 'Robert'
  })
  assert.deepEqual(service.unexpected, [])
})

test('of two users of one computer, neither finds anything of the other in their cloud', async (t) => {
  const service = await startHostedService()
  t.after(() => service.stop())
  const computer = createComputer(t)
  const { page } = await open(t, computer, service.base)
  await page.evaluate(() => tarvio.spawnAgent({ name: 'Of Ada', role: 'Cooks' }))
  await until(() => service.cloud.of(ADA).agents.size === 1)
  // Logging out on the same computer leaves Ada's agent in the local files, which is what Ben must
  // not inherit.
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('menuitem', { name: 'Log out' }).click()

  const wizard = await findWindow(t, '/?window=onboarding')
  await wizard.getByRole('button', { name: 'Continue' }).click()
  await wizard.getByText('Waiting for sign-in').waitFor()
  const opened = join(computer.home, 'opened')
  // The fake "xdg-open" writes the address with echo, so the line break at the end shows that the
  // file is complete.
  await until(() => existsSync(opened) && readFileSync(opened, 'utf8').endsWith('\n'))
  // Plays the browser in which the user signs in; "as=ben" chooses who that is.
  await fetch(`${readFileSync(opened, 'utf8').trim()}&as=ben`)
  await wizard.getByText('You are signed in').waitFor()
  // With void, evaluate does not wait for finish to settle.
  await wizard.evaluate(() => void tarvio.onboarding.finish())
  await findWindow(t, '/')
  // A heartbeat shows that Ben's app has reached the service, so the count of 0 below is not just
  // a look taken too early.
  await until(() => service.cloud.of(BEN).heartbeats.length > 0)
  assert.deepEqual([service.cloud.of(BEN).agents.size, service.cloud.of(ADA).agents.size], [0, 1])
})

function createComputer(t: Cleanup) {
  const device = new Device(t)
  device.signIn()
  return device
}

/**
 * Opens the app against the given service and returns once the menu is there. The fake "xdg-open"
 * keeps a sign-in address in a file instead of opening a browser.
 */
async function open(t: Cleanup, device: Device, worker: string) {
  const programs = new FakePrograms(device.home)
  programs.install('xdg-open', 'echo "$1" > "$HOME/opened"')
  const app = device.launch([], {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_WORKER_URL: worker,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
  })
  const page = await findWindow(t, '/')
  await page.getByRole('button', { name: 'Menu' }).waitFor()
  return { page, close: () => app.terminate() }
}

/**
 * Runs in the page: evaluate sends the source of the function there, so it can use its argument
 * and the page's "tarvio", but nothing else from this module. It changes the first agent, which is
 * the only one in these tests.
 */
async function change(patch: AgentPatch) {
  const [agent] = await tarvio.listAgents()
  await tarvio.updateAgent(agent!.id, patch)
}

/**
 * Asks every 50 ms, and once more after the last pause before it gives up. The error carries the
 * source of the condition, so a failure tells what was waited for.
 */
async function until(isSo: () => boolean | Promise<boolean>) {
  const deadline = Date.now() + MAX_WAIT_MS
  while (!(await isSo())) {
    if (Date.now() > deadline) throw new Error(`It never came to this: ${isSo}`)
    await wait(50)
  }
}
