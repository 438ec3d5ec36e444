import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { RunJobOptions } from '../../manager/queue/run-job.ts'
import { openTestOffice } from '../office-fixture.ts'

const REPORT = { title: 'Week 12', summary: "I'll check the servers\n| db-1 | 40% |\n| db-2 | 50% |" }
const CONTENT = 'Week 12\n| db-1 | 40% |\n| db-2 | 50% |'

type Office = Awaited<ReturnType<typeof openTestOffice>>

async function openDepartment(t: TestContext, bossRecord: Parameters<Office['hire']>[1] = {}) {
  const office = await openTestOffice(t)
  const { id } = office.orgFiles.readOrgDepartments().find(({ name }) => name === 'Promotion')!
  const worker = await office.hire('Worker', { sectionId: id })
  const boss = await office.hire('Boss', { sectionId: id, ...bossRecord })
  office.managerSeats.assignManager('department', id, boss.id)
  return { ...office, worker, boss }
}

test('a scheduled report is reviewed once and arrives once, whatever its author says at the end', async (t) => {
  const office = await openDepartment(t)
  const { worker, boss, deliveryStore } = office
  const answer = await office.call(worker, 'publish_delivery', REPORT, { source: 'cron' })
  const [waiting] = deliveryStore.list()
  assert.equal(answer, `Submitted for review (id: ${waiting?.id}). Routed to manager: ${boss.id}.`)
  assert.partialDeepStrictEqual(waiting, { content: CONTENT, reviewState: 'pending', currentReviewerAgentId: boss.id })
  const told = office.activities().filter(({ type }) => type === 'delivery') // for the list of what waits
  assert.partialDeepStrictEqual(told, [
    { agentId: worker.id, content: 'Submission queued for manager review: Week 12' },
  ])

  const review = { deliveryId: waiting!.id, decision: 'approve' }
  assert.match(await office.call(boss, 'review_delivery', review), /approved up the entire chain/)
  assert.match(await office.call(boss, 'review_delivery', review), /^Error: Delivery is already in "approved" state/)
  assert.deepEqual(
    deliveryStore.list().map(({ content, reviewState }) => [content, reviewState]),
    [[CONTENT, 'approved']],
  )
})

test('a reviewer who leads others and does no work itself can decide, too', async (t) => {
  const office = await openDepartment(t, { isManager: true, agentRole: 'cto' })
  const { worker, boss, deliveryStore } = office
  await office.call(worker, 'submit_for_review', REPORT)
  const review = { deliveryId: deliveryStore.list()[0]!.id, decision: 'approve' }
  const asked = { source: 'review_request' } as const
  assert.match(await office.call(boss, 'review_delivery', review, asked), /approved up the entire chain/)
})

test('an author hears what is wrong, and one who asks for it or has a seat passes the review by', async (t) => {
  const office = await openDepartment(t)
  const { worker, boss, deliveryStore } = office
  await office.call(worker, 'submit_for_review', { title: 'Plan', summary: "I'll check the inbox" })
  const review = { deliveryId: deliveryStore.list()[0]!.id, decision: 'reject' }
  assert.match(await office.call(boss, 'review_delivery', { ...review, feedback: ' ' }), /requires feedback/)
  const answer = await office.call(boss, 'review_delivery', { ...review, feedback: 'No dates' })
  assert.equal(answer, 'Decision recorded (reject). The delivery went back to its author.')
  await office.until(() => office.requests.some(({ messages }) => JSON.stringify(messages).includes('No dates')))

  await office.call(worker, 'publish_delivery', { ...REPORT, direct: true })
  assert.partialDeepStrictEqual(deliveryStore.list()[0], { content: CONTENT, agentId: worker.id, direct: true })
  const replyToDelivery = { id: 'question', threadId: 'thread' }
  const inThread = { source: 'agent_message', requestedBy: 'user', metadata: { replyToDelivery } } as const
  assert.match(
    await office.call(boss, 'publish_delivery', REPORT, inThread),
    /^Delivery published \(id: .+\)\. Title: "Week 12"\.$/,
  )
  const [own] = deliveryStore.list()
  assert.partialDeepStrictEqual(own, { agentId: boss.id, parentDeliveryId: 'question', threadId: 'thread' })
  assert.equal(own?.direct ?? own?.reviewState, undefined)
})

const channel: RunJobOptions = {
  source: 'channel_mention',
  metadata: { channelContext: { channelId: 'main', messageId: '1', channelName: 'main' } },
}
const refusals: { title?: string; summary?: string; run?: RunJobOptions; answer: RegExp }[] = [
  { title: ' ', answer: /title is required/ },
  { summary: ' ', answer: /summary is required/ },
  { title: ' NOTHING TO REPORT!! ', answer: /"NOTHING TO REPORT!!" is a no-op title/ },
  { summary: 'Let me check the inbox', answer: /only planning narration \("I'll do X" \/ "Let me check Y"\)/ },
  { run: channel, answer: /not available during channel-context runs/ },
  { run: { source: 'review_request' }, answer: /not available during review requests/ },
]

test('nothing that says nothing is published, nor anything in a run that answers elsewhere', async (t) => {
  const office = await openTestOffice(t)
  const ann = await office.hire('Ann')
  for (const { title = 'No updates needed', summary = 'All is well', run, answer } of refusals) {
    assert.match(await office.call(ann, 'publish_delivery', { title, summary }, run), answer)
  }
  assert.deepEqual(office.deliveryStore.list(), [])
})
