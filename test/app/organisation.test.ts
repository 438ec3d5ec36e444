/*
 * Staffs a department through tools that the chat calls, then follows an agent's reports through
 * the review of the seats above. One fake model plays the chat, the agents at work and the
 * reviewers, and tells them apart by the prompt alone. The test's helper writes a tool call into
 * the prompt as text and the model reads it back, so the two must agree on the wording. The only
 * state they share is a flag that the test flips to leave later reviews open.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat } from '../fakes/outside.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const TABLE = '| Shop | Share |\n|---|---|\n| North | 40% |'
/**
 * Read at each call of the model, so it has to be set before the delivery it is meant for.
 */
let reviewersAnswer = true

/** Calls the tool that the user names, approves what it is asked to review, and reports otherwise. */
const model: Answer = (call, response) => {
  const { messages } = call.body as { messages: { role: string; content: unknown }[] }
  const prompt = JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content)
  // The match ends at the first closing brace, so the arguments must be a flat object, such as
  // {"name":"Ada","departmentName":"Promotion"}. The prompt is parsed back first, because its
  // quotes are escaped in the JSON text.
  const [, name, args] = /Call (\w+) with (\{.*?\})/.exec(JSON.parse(prompt)) ?? []
  const [, deliveryId] = /Delivery ID: ([\w-]+)/.exec(prompt) ?? []
  const isAnswered = messages.at(-1)?.role === 'tool'
  // This has to come first: after a tool has run, the last message of the user still names it, and
  // the model would call it again without end.
  if (isAnswered) return chat(['Done.'])(call, response)
  if (name) return chat([{ name, args: JSON.parse(args!) }])(call, response)
  // A prompt with neither a tool nor a delivery is an agent's task. The first line of this answer
  // becomes the title of the delivery and the table its body.
  if (!deliveryId) return chat([`Sales: 12\n\n${TABLE}`])(call, response)
  if (!reviewersAnswer) return chat(['I have seen it.'])(call, response)
  return chat([{ name: 'review_delivery', args: { deliveryId, decision: 'approve' } }])(call, response)
}

test('the chat staffs a department of a new account, whose work passes the seats above it', async (t) => {
  const { outside, page } = await openApp(t)
  outside.on('POST api.openai.com/v1/chat/completions', model)
  // The function runs in the page and sees no variable of the test, so the prompt is handed over
  // as an argument.
  const use = (tool: string, args: object) =>
    page.evaluate(
      (prompt) => tarvio.prompt('tab', crypto.randomUUID(), { prompt, model: 'gpt-5.4' }),
      `Call ${tool} with ${JSON.stringify(args)}`,
    )
  const findDepartment = () =>
    page.evaluate(async () => {
      const departments = await tarvio.departmentList()
      return 'error' in departments ? undefined : departments.find(({ name }) => name === 'Promotion')
    })

  const departmentName = 'Promotion'
  // One after the other, as the order of agentIds is checked below.
  for (const name of ['Ada', 'Bob']) await use('create_agent_in_dept', { name, departmentName })
  for (const name of ['Boss', 'Chief']) await use('create_agent_in_dept', { name, departmentName, isManager: true })
  await use('assign_agent_as_manager', { agentName: 'Chief', scope: 'division', scopeName: 'Marketing' })
  await use('assign_agent_as_manager', { agentName: 'Boss', scope: 'department', scopeName: departmentName })
  const agents = await page.evaluate(() => tarvio.listAgents())
  const idOf = (name: string) => agents.find((agent) => agent.name === name)!.id
  const department = await findDepartment()
  assert.partialDeepStrictEqual(department, { managerId: idOf('Boss'), agentIds: [idOf('Ada'), idOf('Bob')] })
  const order = [idOf('Bob'), idOf('Ada')]
  await page.evaluate(([id, ids]) => tarvio.reorderDeptWorkers(id, ids), [department!.id, order] as const)
  // This comparison is exact: the list holds the two workers and neither Boss nor Chief.
  assert.deepEqual((await findDepartment())?.agentIds, order)

  const deliver = () => page.evaluate((id) => tarvio.executeAgent(id, 'Report on the week'), idOf('Ada'))
  // Looks every 50 ms until there is something and sets no limit of its own.
  const untilNews = async <Value>(look: () => Promise<Value[]>) => {
    for (;;) {
      const news = await look()
      if (news.length > 0) return news
      await page.waitForTimeout(50)
    }
  }
  const inbox = () => page.evaluate(() => tarvio.listDeliveries({}))
  const pending = () => page.evaluate(() => tarvio.listPendingReviews())
  await deliver()
  const [report] = await untilNews(inbox)
  assert.partialDeepStrictEqual(report, { title: 'Sales: 12', body: TABLE })
  assert.deepEqual(
    report!.reviewChain?.map(({ role }) => role),
    ['manager', 'chief'],
  )

  reviewersAnswer = false
  await deliver()
  const [waiting] = await untilNews(pending)
  assert.equal(waiting!.currentReviewerAgentId, idOf('Boss'))
  // The delivery waits for Boss when he is deleted. A review in his name still passes it on, with
  // the id from the list read before.
  await use('delete_agent', { agent_name: 'Boss' })
  const review = { deliveryId: waiting!.id, actorAgentId: idOf('Boss') }
  assert.equal((await page.evaluate((given) => tarvio.reviewDeliveryApprove(given), review)).ok, true)
  await deliver()
  // One is the delivery passed on for Boss. The other is new and goes straight to Chief, as the
  // manager's seat is empty.
  assert.deepEqual(
    (await pending()).map(({ currentReviewerAgentId }) => currentReviewerAgentId),
    [idOf('Chief'), idOf('Chief')],
  )

  // The body is empty, so the table with North can reach Bob's model only by way of the parent
  // delivery.
  const forward = { draftId: 'draft:1', title: 'Fwd: Sales: 12', body: '', parentDeliveryId: report!.id }
  await page.evaluate((message) => tarvio.sendComposedDelivery(message), { ...forward, toAgentId: idOf('Bob') })
  await untilNews(async () => outside.calls.filter(({ body }) => /Fwd: [\s\S]*North/.test(JSON.stringify(body))))
})
