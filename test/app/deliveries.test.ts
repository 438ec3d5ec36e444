/*
 * Three end-to-end tests follow reports of agents through their reviewers into the inbox, through
 * replies and archiving, and out to a phone. One scripted model plays all the agents and picks its
 * answer by the words of the prompt, so the tests steer it by changing its table and its `reviews`
 * switch between steps. `openDevice` joins the model, the fake of the outside and a device whose
 * `start` can be called again for a restart. Much happens after a call has returned, so the tests
 * poll the bridge, the page or the log before they check anything.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, type ChatStep, chat, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow, tap } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'
/**
 * The table follows its title without an empty line. The first test compares the text as a whole,
 * the second looks for a cell of the drawn table.
 */
const REPORT = 'Week 12\n| server | load |\n|---|---|\n| db-1 | 40% |\n| db-2 | 50% |'

test('reports pass the seats above their author and reach the inbox as written; the user forwards one', async (t) => {
  const { start, model } = openDevice(t, await startOutside())
  const { page } = await start()
  const makeAnn = { name: 'Ann', departmentName: 'Promotion', prompt: 'Reports on the servers' }
  // The prompt `Make Ann` makes the model call this tool, which brings about both Ann and the
  // department that is looked up below.
  model.answers['Make Ann'] = [{ name: 'create_agent_in_dept', args: makeAnn }]
  await page.evaluate(() => tarvio.prompt('tab', 'make', { prompt: 'Make Ann', model: 'gpt-5.4' }))
  const promotion = await findDepartment(page, 'Promotion')
  const ann = promotion.agentIds![0]!
  const ordered = await page.evaluate((id) => tarvio.reorderDeptWorkers(id.department, [id.ann]), {
    department: promotion.id,
    ann,
  })
  assert.deepEqual(ordered, { success: true })
  const [bob, boss, chief] = [await hire(page, 'Bob'), await hire(page, 'Boss'), await hire(page, 'Chief')]
  // Boss gets the seat of Ann's department and Chief that of the division above it, so a report
  // has to pass `manager` first and then `chief`.
  await page.evaluate((seat) => tarvio.assignManager('department', ...seat), [promotion.id, boss] as const)
  await page.evaluate((seat) => tarvio.assignManager('division', ...seat), [promotion.divisionId!, chief] as const)

  await report(page, ann)
  const [first] = await untilInbox(page, 1)
  assert.equal(first!.content, REPORT)
  assert.deepEqual(
    first!.reviewChain?.map(({ role }) => role),
    ['manager', 'chief'],
  )

  // The manager goes while a report waits for it.
  model.reviews = false
  await report(page, ann)
  const pending = () => page.evaluate(() => tarvio.listPendingReviews())
  // With reviews switched off the model does not approve, so the report stays with Boss and the
  // test has time to delete him.
  while ((await pending()).length === 0) await delay(50)
  const [waiting] = await pending()
  assert.equal(waiting!.currentReviewerAgentId, boss)
  await page.evaluate((id) => tarvio.deleteAgent(id), boss)
  model.reviews = true
  const decision = { deliveryId: waiting!.id, actorAgentId: boss }
  // Approves in the name of the manager who has just been deleted. This must still work, or the
  // report could not move on to Chief, who reviews again by now.
  assert.equal((await page.evaluate((review) => tarvio.reviewDeliveryApprove(review), decision)).ok, true)
  await untilInbox(page, 2)
  await report(page, ann)
  // The newest delivery comes first, so the third report is at the head of the list. The manager's
  // seat is empty now, which leaves Chief as its only reviewer.
  const [third] = await untilInbox(page, 3)
  assert.deepEqual(
    third!.reviewChain?.map(({ reviewerAgentId }) => reviewerAgentId),
    [chief],
  )

  model.answers['Fwd: Week 12'] = ['Both servers are fine: 40% and 50% are little.']
  // The body is empty, so Bob can know the figures only through `parentDeliveryId`. The last check
  // looks for a row of the table in what the model was asked.
  const sent = await page.evaluate(
    ([parentDeliveryId, toAgentId]) =>
      tarvio.sendComposedDelivery({ draftId: 'draft:1', title: 'Fwd: Week 12', body: '', toAgentId, parentDeliveryId }),
    [first!.id, bob] as const,
  )
  assert.ok(sent.ok)
  const thread = () => page.evaluate((id) => tarvio.listDeliveriesInThread(id), sent.id)
  // The thread holds the forwarded message first and Bob's answer second, which arrives later by
  // itself.
  while ((await thread()).length < 2) await delay(50)
  assert.match((await thread())[1]!.content, /^Both servers are fine/)
  assert.ok(model.asked.some((text) => text.includes('Fwd: Week 12') && text.includes('| db-2 | 50% |')))
})

test('a report comes into the inbox; the user answers it with a picture, and archives and restores the thread', async (t) => {
  const { start, model } = openDevice(t, await startOutside())
  const { page } = await start()
  const ann = await hire(page, 'Ann')
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Deliveries' }).click()
  await page.getByText('No deliveries yet').waitFor()
  await report(page, ann)
  await tap(page.getByRole('button', { name: 'Dismiss from inbox' })) // a finger shows it, and does not press it unseen
  await page.getByRole('button', { name: 'Week 12 · 1 unread' }).click()
  await page.getByRole('cell', { name: 'db-2' }).waitFor()

  // Replaces the whole table, so a later prompt that repeats `Report now` cannot set off another
  // report.
  model.answers = { 'Is this the server': ['It is the left one.'] }
  await page.getByRole('button', { name: 'Reply' }).dblclick() // the second click lands beside the dialog
  await page.getByRole('textbox', { name: 'Body' }).fill('Is this the server?')
  const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 9, height: 9 } })
  // A `DataTransfer` has to be made in the page, so the script is built as text with the bytes of
  // the picture written out as numbers: `Uint8Array.of(137,80,…)`. The handle then goes into the
  // drop event.
  const dataTransfer = await page.evaluateHandle(`(() => {
    const dropped = new DataTransfer()
    dropped.items.add(new File([Uint8Array.of(${picture.join()})], 'server.png', { type: 'image/png' }))
    return dropped
  })()`)
  await page.dispatchEvent('[data-drop-zone]', 'drop', { dataTransfer })
  const composer = page.getByRole('dialog', { name: 'Reply' })
  await composer.getByText('server.png').waitFor()
  await expectAccessible(page)
  await composer.getByRole('button', { name: 'Send' }).click()
  // The three are the report, the user's reply and Ann's answer to it.
  await page.getByText('· 3 messages').waitFor()
  await page.getByRole('button', { name: 'Download server.png' }).waitFor()
  // The prompts are kept as JSON text, in which a line break is a backslash and an `n`. The
  // pattern therefore escapes the backslash and does not look for a real line break.
  assert.ok(model.asked.some((text) => /Is this the server\?\\nAttached files:\\n- server\.png/.test(text)))
  await expectAccessible(page)

  await page.getByRole('checkbox', { name: 'Select all' }).press('Space')
  // The number counts messages and not threads: the one thread selected here holds three.
  await page.getByRole('button', { name: 'Archive (3)' }).click()
  await page.getByText('No deliveries yet').waitFor()
  await page.getByRole('tab', { name: 'Archive' }).click()
  await page.getByText('· 3 messages').waitFor()
  await page.getByRole('checkbox', { name: 'Select all' }).press('Space')
  await page.getByRole('button', { name: 'Restore (3)' }).click()
  await page.getByText('No archived deliveries').waitFor()
  await page.getByRole('tab', { name: 'Inbox' }).click()
  await page.getByText('· 3 messages').waitFor()
})

test('news that the phone could not get arrive there once, also after a restart', async (t) => {
  const { start, model, device } = openDevice(t, await startOutside())
  const first = await start()
  const ann = await hire(first.page, 'Ann')
  model.answers['reviewing an agent delivery'] = ['Ann has reported.']
  const phone = { connector: 'telegram', account_id: 'bot', thread_key: '7' }
  // The agent is called `Ann` and the wish says `ann`, so the name has to be found whatever its
  // case.
  const wish = { agent_name: 'ann', user_intent: 'news of the servers', mode: 'always', ...phone }
  assert.partialDeepStrictEqual(await callTool(device, 'subscription_create', wish), { result: { ok: true } })
  await report(first.page, ann)
  // Nothing listens on the daemon's port yet, so the push has to fail. Ending the program before
  // this line is logged could leave no failed push for the next run to catch up on.
  await device.waitForLog('subscription-push-failed')
  await first.app.terminate()

  const { page } = await start()
  // The daemon is opened only after the new run has taken up the missed news, so what arrives
  // there belongs to the catch-up.
  await device.waitForLog('catch-up redispatched 1 missed')
  const received: object[] = []
  const daemon = createServer(async (request, response) => {
    received.push(JSON.parse(Buffer.concat(await request.toArray()).toString()))
    response.end('{"ok":true}')
  })
  t.after(() => daemon.close())
  daemon.listen(18_791, '127.0.0.1')
  await device.waitForLog('subscription-fired')
  assert.partialDeepStrictEqual(received, [{ connector: 'telegram', threadKey: '7', text: 'Ann has reported.' }])
  const [subscription] = await page.evaluate(() => tarvio.listSubscriptions())
  // Counts the delivery that got through; the failed push of the first run must not be counted as
  // well.
  assert.equal(subscription!.firesCount, 1)
})

/**
 * The returned `model` is the object that the answering function reads at each request, so a test
 * can change it while the program runs. The device outlives a run, so a second `start` finds the
 * data of the first.
 */
function openDevice(t: TestContext, outside: Awaited<ReturnType<typeof startOutside>>) {
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const model = {
    reviews: true,
    answers: { 'Report now': [REPORT] } as Record<string, ChatStep[]>,
    asked: [] as string[],
  }
  const answer: Answer = (call, response) => {
    const { messages } = call.body as { messages: { role: string; content: unknown }[] }
    // The newest message of the user decides the answer. It is turned into JSON text, which puts
    // contents made of parts into one searchable line.
    const prompt = JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content)
    model.asked.push(prompt)
    // Before it may stand what the agent remembers of earlier ones.
    const deliveryId = model.reviews && /.*Delivery ID: ([\w-]+)/.exec(prompt)?.[1]
    // The greedy start of the pattern above takes the last id: of `Delivery ID: a1 … Delivery ID:
    // b2` it finds `b2`. With reviews off or no id in the prompt, this call is built but not used.
    const review = { name: 'review_delivery', args: { deliveryId, decision: 'approve' } }
    // The first entry whose words occur in the prompt wins, in the order in which they were added.
    // A review takes precedence over them, and `Acknowledged.` is for prompts that match nothing.
    const words = Object.keys(model.answers).find((part) => prompt.includes(part))
    const steps = deliveryId ? [review] : words ? model.answers[words]! : ['Acknowledged.']
    // If the last message is not the user's, as after a tool has run, the turn is closed with
    // `Done.`. Giving the same steps again would call the tool over and over.
    return chat(messages.at(-1)?.role === 'user' ? steps : ['Done.'])(call, response)
  }
  outside.on(MODEL, answer)
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  return {
    device,
    model,
    async start() {
      const app = device.launch([], environment)
      const page = await findWindow(t, '/')
      await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
      return { app, page }
    },
  }
}

/**
 * The callback runs in the page and sees nothing of this scope, so the name is handed over as an
 * argument. Callers must ask for a department that exists already.
 */
function findDepartment(page: Page, wanted: string) {
  return page.evaluate(async (name) => {
    const departments = await tarvio.departmentList()
    if ('error' in departments) throw new Error(departments.error)
    return departments.find((department) => department.name === name)!
  }, wanted)
}

/**
 * Answers the new agent's id. An error of the bridge is thrown in the page and rejects here, so a
 * test does not go on with a missing id.
 */
function hire(page: Page, name: string): Promise<string> {
  return page.evaluate(async (agentName) => {
    const made = await tarvio.spawnAgent({ name: agentName, role: 'Decides' })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  }, name)
}

const report = (page: Page, agentId: string) => page.evaluate((id) => tarvio.executeAgent(id, 'Report now'), agentId)

/**
 * Has no time limit of its own and returns as soon as enough deliveries are there, archived ones
 * left out. It answers the whole list, which may hold more than `count`.
 */
async function untilInbox(page: Page, count: number): Promise<DeliveryRecord[]> {
  for (;;) {
    const deliveries = await page.evaluate(() => tarvio.listDeliveries({ archived: false }))
    if (deliveries.length >= count) return deliveries
    await delay(50)
  }
}

/** As the programs do that a coding CLI works with. */
async function callTool({ home }: Device, tool: string, args: object): Promise<unknown> {
  // Port and token come from files in the device's home and are read anew at each call, so the
  // program must be running before a tool is called.
  const read = (file: string) => readFileSync(join(home, '.tarvio', file), 'utf8')
  const response = await fetch(`http://127.0.0.1:${read('main-process-port')}/api/mcp-tool`, {
    method: 'POST',
    headers: { authorization: `Bearer ${read('main-process-token')}`, 'content-type': 'application/json' },
    body: JSON.stringify({ tool, args }),
  })
  return response.json()
}
