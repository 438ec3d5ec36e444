/*
 * Plays the task and message tools through a test office, calling each as a given agent and
 * checking both the answer text and the state behind it: task ledgers, run ledgers, inbox files
 * and the requests sent to the model. Most tests begin with `openTeam`, which puts a manager and
 * two workers into one section. Answers of the model are scripted by a piece of the prompt, so
 * `script` has to come before the call that wakes the agent. Runs go on after a tool call has
 * answered, hence the polling with `until`, which goes on until its callback returns something
 * truthy.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { locateInbox } from '../../runtime/tasks/inbox.ts'
import { openTestOffice } from '../office-fixture.ts'

/** An agent hands work out and judges it while it leads others, and does none itself. */
const COORDINATOR_TOOLS = `
  list_agents list_tasks check_agent_status execute_agent parallel_dispatch review_task spawn_agent message_manager
  message_teammate find_teammate request_help list_memory read_memory save_memory delete_memory list_plans create_plan remember
  recall forget memory_read memory_write memory_search memory_list`

/**
 * Lead, Ann and Bob share one section, so each of them has exactly two colleagues there. The
 * broadcast counts and the "You can reach" list below depend on that.
 */
async function openTeam(t: TestContext) {
  const office = await openTestOffice(t)
  const { id: sectionId } = office.orgFiles.readOrgDepartments().find(({ name }) => name === 'Promotion')!
  const lead = await office.hire('Lead', { sectionId, isManager: true, agentRole: 'cto' })
  const [ann, bob] = [await office.hire('Ann', { sectionId }), await office.hire('Bob', { sectionId })]
  return { ...office, sectionId, lead, ann, bob }
}

test('a coordinator hands out two tasks, reads both reports and accepts one', async (t) => {
  const office = await openTeam(t)
  const { lead, ann, bob } = office
  // `as const` keeps each pair a tuple, so `worker` stays an agent and `task` a string.
  for (const [worker, task] of [
    [ann, 'Count the roses'],
    [bob, 'Count the tulips'],
  ] as const) {
    const answer = await office.call(lead, 'execute_agent', { agentName: worker.name, task })
    // The pattern is anchored at both ends, so it also proves that no note about a resting worker
    // follows. An answer of another form gives null, and taking it apart throws, which fails the
    // test here.
    const [, taskId] = /^Delegated task (task-\S+) to \w+\.$/.exec(answer)!
    const report = {
      agentName: 'Lead',
      taskId,
      status: 'completed',
      summary: `${worker.name} has counted`,
      result: '12',
    }
    assert.equal(
      await office.call(worker, 'report_task_status', report),
      `Reported completed for task ${taskId} to Lead.`,
    )
  }
  // Both tasks are completed by now. The pattern wants Bob's first, though it was handed out last,
  // and a second entry after it.
  const tasks = await office.call(lead, 'list_tasks', { status: 'completed' })
  assert.match(
    tasks,
    /^- task-\S+ \| completed \| assignee: Bob \| source: coordinator \| scratchpad: \S+ \| summary: Bob has counted\n {2}Task: Count the tulips\n {2}Result: .+\n- task-/,
  )
  // The name is matched without regard to case, and the filter leaves Ann's task alone in the
  // list, so the first id is hers.
  const ofAnn = await office.call(lead, 'list_tasks', { agentName: 'ANN' })
  const taskId = /^- (\S+)/.exec(ofAnn)![1]
  assert.equal(await office.call(lead, 'review_task', { taskId, decision: 'accept' }), `Task ${taskId} marked accept.`)
  // A task stands in the ledger of its owner and in that of its assignee, and a review has to
  // reach both. Lead's ledger now begins with Ann's task, the one changed last, while Bob's is
  // still only completed on both sides.
  const states = [lead, ann, bob].map(({ id }) =>
    office.agentManager.data.getTaskLedger(id).map(({ status }) => status),
  )
  assert.deepEqual(states, [['accepted', 'completed'], ['accepted'], ['completed']])
  // `decision` is a parameter of `review_task`, so this finds the last request that mentions that
  // tool, which is one made for a coordinator.
  const { messages, tools } = office.requests.findLast((request) => JSON.stringify(request).includes('decision'))!
  const [, told] = /You can only orchestrate via:\n((?:- \w+\n)+)/.exec(String(messages[0]!.content))!
  // The list in the prompt and the tools really offered must agree in names and in order;
  // otherwise the model would be told of tools it cannot call.
  assert.deepEqual(
    tools!.map((tool) => `- ${tool.function.name}`),
    told!.trim().split('\n'),
  )
  // Sorted on both sides, so the constant above may name the tools in any order.
  assert.deepEqual(tools!.map((tool) => tool.function.name).sort(), COORDINATOR_TOOLS.trim().split(/\s+/).sort())
})

test('an agent that leads others reports on what it was handed itself', async (t) => {
  const { agentManager, call, hire, lead, sectionId } = await openTeam(t)
  agentManager.stopAgent(lead.id) // the task itself does not wake it
  const chief = await hire('Chief', { sectionId, isManager: true, agentRole: 'ceo' })
  const [, taskId] = /task (task-\S+)/.exec(await call(chief, 'execute_agent', { agentName: 'Lead', task: 'Plan' }))!
  const report = { agentName: 'Chief', taskId, status: 'completed', summary: 'Planned', result: 'plan.md' }
  assert.equal(await call(lead, 'report_task_status', report), `Reported completed for task ${taskId} to Chief.`)
  // Lead has this task in its ledger as assignee, not as owner, so it may report on it but not
  // judge it.
  assert.match(await call(lead, 'review_task', { taskId, decision: 'accept' }), /was given to you/)
})

test('who hands out a task gets the last answer of a worker that reports nothing, and no report under another id', async (t) => {
  const { call, lead, ann, agentManager, until, script, requests } = await openTeam(t)
  // Each array after the prompt text is one answer of the model. Ann first reports under `task-1`,
  // an id she was never given, and then ends with plain text, which has to become the result.
  script(
    'Task delegated',
    [
      {
        name: 'report_task_status',
        args: { agentName: 'Lead', taskId: 'task-1', status: 'completed', summary: '', result: '' },
      },
    ],
    ['There are 12 roses.'],
  )
  const config = { upstreamAgentIds: [ann.id] }
  // With this trigger the end of Ann's run would wake Lead too, on top of the task update. The
  // check of the queue below shows that only one of the two comes through.
  agentManager.getAgentConfig(lead.id)!.triggers = [{ id: 'end', type: 'agent_completion', enabled: true, config }]
  await call(lead, 'execute_agent', { agentName: 'Ann', task: 'Count the roses' })
  // The callback gives null until the task is completed, which keeps `until` waiting.
  const [task] = await until(() => {
    const tasks = agentManager.data.getTaskLedger(lead.id)
    return tasks[0]?.status === 'completed' ? tasks : null
  })
  assert.partialDeepStrictEqual(task, { assigneeAgentId: ann.id, latestResult: 'There are 12 roses.' })
  // The report under the foreign id has left no entry of its own.
  assert.equal(agentManager.data.getTaskLedger(lead.id).length, 1)

  // The run also leaves a trace in the worker's own playbook, with the name of the one who gave
  // the task.
  const lessons = readFileSync(join(agentManager.agents.require(ann.id).agentDir, 'playbook.json'), 'utf8')
  assert.match(lessons, /Task delegated from Lead: Count the roses/)

  // Finds the first request whose last message holds the prompt and returns its opening message,
  // the instructions. While there is no such request it returns an empty string, which is falsy,
  // so `until` can poll it.
  const instructionsOf = (prompt: string) => {
    const request = requests.find(({ messages }) => String(messages.at(-1)?.content).includes(prompt))
    return request ? String(request.messages[0]?.content) : ''
  }
  const handIn = /When you have a result for the user, call `publish_delivery`/
  // Lead, woken by the update, is told how to hand the result to the user, whereas Ann as a worker
  // is told at the end of this test not to publish her part.
  assert.match(await until(() => instructionsOf('Task update from Ann')), handIn)
  const { queue } = agentManager.agents.require(lead.id)
  assert.ok(!queue.listOpen().some(({ source }) => source === 'agent_completion'), 'it would hear of it twice')
  assert.match(instructionsOf('Task update from Ann'), /Current task: Task update from Ann: Count the roses/)
  assert.match(instructionsOf('Task delegated from Lead'), /neither submit nor publish your part/)
})

test('who hears of a result in a report is not woken again at the end of the run', async (t) => {
  const { agentManager, call, lead, ann, outputVerification, script, until } = await openTeam(t)
  const config = { upstreamAgentIds: [ann.id] }
  agentManager.getAgentConfig(lead.id)!.triggers = [{ id: 'end', type: 'agent_completion', enabled: true, config }]
  agentManager.getAgentConfig(ann.id)!.verificationPrompt = 'Is it a number?'
  // Taken before the run, so that the mock below can send a report in Ann's name.
  const { tasks } = agentManager.agents.require(ann.id).runtime!
  script('Task delegated', ['12'])
  // The check of the answer happens within the run, so a report sent from here reaches Lead before
  // the run ends. Returning `output` unchanged lets the answer pass.
  t.mock.method(outputVerification, 'verifyRunOutput', async (_agent: unknown, output: string) => {
    const report = {
      taskId: tasks.getTaskLedgerEntries()[0]!.id,
      status: 'completed',
      summary: '',
      result: '12',
    } as const
    tasks.sendTaskStatusToAgent(lead, report)
    return output
  })
  await call(lead, 'execute_agent', { agentName: 'Ann', task: 'Count the roses' })
  // An entry in the run ledger shows that Ann's run is over; looking at the queue earlier would
  // prove nothing.
  await until(() => agentManager.getRunLedger(ann.id)[0])
  const { queue } = agentManager.agents.require(lead.id)
  assert.ok(!queue.listOpen().some(({ source }) => source === 'agent_completion'))
})

test('who hands work to a colleague that rests is told so', async (t) => {
  const office = await openTeam(t)
  const { lead, ann, bob } = office
  const { budget } = office.agentManager.getAgentConfig(ann.id)!
  // Uses up the budget, 9 of 9 tokens. The reset date is today's in UTC, so the count belongs to
  // today.
  Object.assign(budget, { tokensUsedToday: 9, perDayTokens: 9, lastResetDate: new Date().toISOString().slice(0, 10) })
  const late = await office.call(lead, 'execute_agent', { agentName: 'Ann', task: 'Count the roses' })
  // The task is still handed over; the note is only added after the usual answer.
  assert.match(late, /to Ann\. Ann has used up its tokens of today and reads it tomorrow\.$/)
  office.agentManager.stopAgent(bob.id)
  const answer = await office.call(lead, 'execute_agent', { agentName: 'Bob', task: 'Count the roses' })
  assert.match(answer, /^Delegated task task-\S+ to Bob\. Bob is stopped now and reads it only when it works again\.$/)
  // Once Bob works again, even for something else, the task that waited for him is done as well.
  await office.agentManager.executeAgent(bob.id, 'Clean up')
  await office.until(() => office.agentManager.data.getTaskLedger(bob.id)[0]?.status === 'completed')
})

test('a second task begins as well, however soon it comes after the end of the first', async (t) => {
  const office = await openTeam(t)
  const { ann, bob } = office
  // `index` is the number of runs already seen: the first round waits for more than 0 entries, the
  // second for more than 1. The second task thus follows as soon as the first run is recorded.
  for (const [index, task] of ['Count the roses', 'Count the tulips'].entries()) {
    await office.call(ann, 'delegate_task', { agentName: 'Bob', task })
    await office.until(() => office.agentManager.getRunLedger(bob.id).length > index)
  }
})

test('a task that comes while the answer to another one is judged gets a run and an answer of its own', async (t) => {
  const { agentManager, outputVerification, ann, bob, script, until } = await openTeam(t)
  const { tasks } = agentManager.agents.require(ann.id).runtime!
  agentManager.getAgentConfig(bob.id)!.verificationPrompt = 'Is it a number?'
  script('Task delegated', ['12 roses'], ['5 tulips'])
  // `splice(0)` empties this list when it is first read, so only the first check hands out another
  // task. Otherwise every check would cause a new run, without end.
  const later = ['Count the tulips']
  t.mock.method(outputVerification, 'verifyRunOutput', async (_agent: unknown, output: string) => {
    for (const task of later.splice(0)) tasks.delegateTaskToAgent(bob, { task, source: 'peer' })
    return output
  })
  // This starts the first run. The second task arrives while `verifyRunOutput` still holds its
  // answer.
  tasks.delegateTaskToAgent(bob, { task: 'Count the roses', source: 'peer' })
  const results = await until(() => {
    const done = agentManager.data.getTaskLedger(ann.id).filter(({ status }) => status === 'completed')
    return done.length === 2 && done.map(({ latestResult }) => latestResult)
  })
  // The newer task comes first, and each has the answer of its own run.
  assert.deepEqual(results, ['5 tulips', '12 roses'])
})

test('a report within a message counts as one, anything else is only read', async (t) => {
  const office = await openTeam(t)
  const { ann, bob } = office
  // The answer repeats the name as it was written, here in lower case, and only the first 100 of
  // the 300 characters.
  const answer = await office.call(ann, 'delegate_task', { agentName: 'bob', task: 'x'.repeat(300) })
  const [, taskId] = /^Task (task-\S+) delegated to bob: x{100}$/.exec(answer)!
  const send = (status: string) => {
    const report = `<task-id>${taskId}</task-id><status>${status}</status><summary>So far</summary><result>5</result>`
    const message = `Look: <task-notification>${report}</task-notification>`
    return office.call(bob, 'message_agent', { agentName: 'Ann', message })
  }
  // `done` is no status a report can have, so the same markup passes as an ordinary message;
  // `failed` is one and changes the task.
  assert.equal(await send('done'), 'Message sent to Ann.')
  assert.equal(await send('failed'), `Task update failed sent to Ann for ${taskId}.`)
  const [task] = office.agentManager.data.getTaskLedger(ann.id)
  assert.partialDeepStrictEqual(task, { id: taskId, source: 'peer', status: 'failed', latestSummary: 'So far' })
  // An id serves in `agentName` as well as a name does.
  assert.equal(
    await office.call(bob, 'message_agent', { agentName: ann.id, message: 'Hi' }),
    `Message sent to ${ann.id}.`,
  )
  // Bob himself is missing from the names he is offered.
  assert.equal(
    await office.call(bob, 'message_agent', { agentName: 'Eve', message: 'Hi' }),
    'Error: Agent "Eve" not found. You can reach: Lead, Ann.',
  )
})

test('who turns to the manager reaches the seat above or, while it is empty, the user', async (t) => {
  const office = await openTeam(t)
  const { ann, bob, lead, sectionId } = office
  // Takes the only manager away, so that Ann has nobody above her.
  office.agentManager.records.setAgentAsManager(lead.id, false)
  const ask = { message: 'May I?', type: 'approval' }
  assert.equal(await office.call(ann, 'message_manager', ask), 'No manager found. Escalated to main chat.')
  // The same text has to reach both the windows and the list of activities.
  const told = office.pushed<{ content: string }>('tarvio:agent-message').map(({ content }) => content)
  assert.deepEqual(told, ['[Manager escalation] May I?'])
  assert.ok(office.activities().some((event) => event.type === 'inbox' && event.content === told[0]))
  // Unlike `message_manager`, this tool does not fall back on the user.
  assert.equal(await office.call(ann, 'report_to_manager', { result: 'x' }), 'Error: No manager found for this agent')

  office.managerSeats.assignManager('department', sectionId, bob.id)
  assert.equal(await office.call(ann, 'broadcast_department', { message: 'Lunch' }), 'Broadcast sent to 2 agents.')
  const answer = await office.call(ann, 'message_manager', ask)
  assert.match(answer, /^Escalation escalation-\S+ sent to manager Bob\.$/)
  // An escalation is a task like others: it stands in the manager's ledger, with Ann as its owner.
  const [escalation] = office.agentManager.data.getTaskLedger(bob.id)
  assert.partialDeepStrictEqual(escalation, { source: 'escalation', escalationType: 'approval', ownerAgentId: ann.id })
  const { messages } = await office.until(() =>
    office.requests.find((request) => String(request.messages.at(-1)?.content).includes('Escalation from Ann')),
  )
  assert.match(String(messages[0]?.content), /turned to you gets .* your last answer/)
  assert.match(
    await office.call(ann, 'report_to_manager', { result: 'Done' }),
    new RegExp(`^Report sent to manager ${bob.id} `),
  )
  // There is nothing to compare afterwards; the wait itself fails the test if the report never
  // reaches a request.
  await office.until(() =>
    office.requests.some(({ messages }) => JSON.stringify(messages[0]).includes('[report] Done')),
  )
})

test('whom an agent asks for somebody in Slack is kept from the same tools', async (t) => {
  const office = await openTeam(t)
  const { ann, bob } = office
  const externalContext = { connector: 'slack', accountId: 'a', threadKey: 't' } as const
  // The context belongs to Ann's run, not to the arguments, and has to pass on to the run she
  // causes.
  await office.call(ann, 'delegate_to_agent', { agentId: bob.id, task: 'Look around' }, { externalContext })
  const run = await office.until(() => office.agentManager.getRunLedger(bob.id)[0])
  assert.deepEqual(run.externalContext, externalContext)
})

test('a message to all reaches each colleague once, and to an id also somebody elsewhere', async (t) => {
  const office = await openTeam(t)
  const { ann, bob, lead } = office
  const org = office.orgChartOperations.createOrg('Other')
  const eve = await office.hire('Eve', { orgId: org.id, sectionId: `${org.id}-general` })
  assert.equal(await office.call(ann, 'broadcast_department', { message: 'Lunch' }), 'Broadcast sent to 2 agents.')
  // Eve is alone in her section, which is a count of 0 here, while `broadcast_to_department`
  // answers with an error further down.
  assert.equal(await office.call(eve, 'broadcast_department', { message: 'Lunch' }), 'Broadcast sent to 0 agents.')
  assert.equal(
    await office.call(ann, 'delegate_to_agent', { agentId: ann.id, task: 'x' }),
    'Error: Cannot delegate to self',
  )
  await office.call(ann, 'delegate_to_agent', { agentId: 'eve', task: 'Water the garden' })
  office.agentManager.stopAgent(eve.id)
  const unheard = await office.call(ann, 'delegate_to_agent', { agentId: eve.id, task: 'Rest' })
  assert.equal(unheard, 'Error: Eve hears no events now. Nothing was sent.')
  // Reads the inbox from disk, as what the recipient has been left is what counts, not the answer
  // the sender got.
  const inboxOf = ({ id }: { id: string }) => {
    const messages = JSON.parse(readFileSync(locateInbox(office.agentManager.agents.require(id).agentDir), 'utf8'))
    return messages.map(({ content }: { content: string }) => content)
  }
  // Ann's message went to her two colleagues once and not to Eve, and the refused "Rest" was not
  // stored either.
  assert.deepEqual([lead, bob, eve].map(inboxOf), [['Lunch'], ['Lunch'], ['Water the garden']])

  const [kim, tom] = [await office.hire('Kim'), await office.hire('Tom')]
  assert.match(await office.call(eve, 'broadcast_to_department', { message: 'x' }), /^Error: Nobody else .* hears/)
  // Kim moves from Tom's side to Ann's, so she must get what Ann sends afterwards and nothing more
  // from Tom.
  await office.call(ann, 'move_agent_to_dept', { agentName: 'Kim', departmentName: 'Promotion' })
  await office.call(ann, 'broadcast_to_department', { message: 'Cake' })
  await office.call(tom, 'broadcast_to_department', { message: 'Not for those who left' })
  assert.deepEqual(inboxOf(kim), ['[broadcast] Cake'])
})
