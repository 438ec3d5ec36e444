/*
 * Tries the teammate tools through `office.call`, against a test office with scripted model
 * answers. Each test opens its own office, hires agents into it and compares the text that a tool
 * gives back, or the state that the manager holds afterwards. Together they cover child agents,
 * hired helpers and the border between organisations.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openTestOffice } from '../office-fixture.ts'

test('an agent makes a child for a part of its goal, which begins at once and whose last answer it gets', async (t) => {
  const office = await openTestOffice(t)
  const ann = await office.hire('Ann', { goal: 'A garden' })
  office.script('delegated from Ann', ['There is a pond.'])
  office.managerSeats.assignManager('org', 'default-org', ann.id)
  const answer = await office.call(ann, 'spawn_agent', { name: 'Digger', role: 'Refactors' })
  // The id is known only from the answer. Other wording makes `exec` return null, and the
  // destructuring then fails the test.
  const [, id] = /^Child agent "Digger" \((\S+)\) created\. It will report results back to you\.$/.exec(answer)!
  // No goal was passed, so the child's goal is derived from Ann's, and the line about reporting
  // back is appended to the role. Other fields of the config are not compared.
  assert.partialDeepStrictEqual(office.agentManager.getAgentConfig(id!), {
    goal: 'Sub-goal of: A garden',
    role: 'Refactors\n\nYou were created by Ann. Report your results back to Ann using message_agent.',
    parentAgentId: ann.id,
    orgId: ann.orgId,
  })
  // Gives undefined until a task is completed, which is why it is polled: the child's work goes on
  // after `spawn_agent` has answered.
  const getTask = () => office.agentManager.data.getTaskLedger(ann.id).find(({ status }) => status === 'completed')
  assert.partialDeepStrictEqual(await office.until(getTask), {
    assigneeAgentId: id,
    latestResult: 'There is a pond.',
  })
  assert.equal(
    await office.call({ id: id! }, 'message_agent', { agentName: 'Ann', message: 'Dug' }),
    'Message sent to Ann.',
  )
  const spawn = (maker: string) => office.call({ id: maker }, 'spawn_agent', { name: 'Helper', role: 'Digs' })
  const [grandchild] = /(?<=\()\S+(?=\))/.exec(await spawn(id!))!
  // Ann's child may still make Helper, but Helper may not make another. The words "Failed to spawn
  // agent" show that the error was thrown and came through `tellingFailures`.
  assert.match(await spawn(grandchild), /^Error: Failed to spawn agent: You were made by a child agent/)
})

test('a manager hires a helper, asks it and lets it go', async (t) => {
  const office = await openTestOffice(t)
  const lead = await office.hire('Lead', { isManager: true })
  const helper = { name: 'Sue', description: 'Analyst', specialty: 'SEO', model: 'gpt-5.4', systemPrompt: 'Analyse' }
  assert.equal(await office.call(lead, 'hire_agent', helper), 'Successfully hired Sue')
  // The score may be any number, also a negative one, so only its form is checked.
  assert.match(
    await office.call(lead, 'find_teammate', { taskDescription: 'Search words' }),
    /^Top matches for your task:\n1\. Sue \(SEO\) — score: [\d.-]+, available: true$/,
  )
  office.script('Which words?', ['Garden gnomes'])
  const ask = (run?: object) =>
    office.call(lead, 'message_teammate', { agentName: 'Sue', message: 'Which words?', waitForReply: true }, run)
  assert.equal(await ask(), 'Garden gnomes')
  // The same question that was answered a line earlier is refused once the run itself stands at
  // depth 3 of a chain.
  assert.match(await ask({ messageChainDepth: 3 }), /^Message chain too deep/)
  assert.equal(await office.call(lead, 'fire_agent', { agentName: 'Sue' }), 'Sue has been removed from the team')
})

test('who was woken by the end of a run may look at it, but not at runs of other organisations', async (t) => {
  const office = await openTestOffice(t)
  const org = office.orgChartOperations.createOrg('Other')
  const [ann, bob] = [await office.hire('Ann'), await office.hire('Bob')]
  const eve = await office.hire('Eve', { orgId: org.id, sectionId: `${org.id}-general` })
  // Both agents need a finished run in their ledger before `runOf` can read its id.
  for (const { id } of [bob, eve]) await office.agentManager.executeAgent(id, 'Count')
  const runOf = ({ id }: { id: string }) => office.agentManager.getRunLedger(id)[0]!.runId
  const look = (args: object) =>
    office.call(ann, 'view_upstream_run', args, { source: 'agent_completion', upstreamAgentId: bob.id })

  // Without arguments, Bob's latest run is found through `upstreamAgentId`. With both ids, `runId`
  // decides and Eve's id is ignored, so the answer is Bob's run again.
  for (const args of [{}, { agentId: eve.id, runId: runOf(bob) }]) {
    assert.partialDeepStrictEqual(JSON.parse(await look(args)), {
      agentName: 'Bob',
      runId: runOf(bob),
      status: 'succeeded',
    })
  }
  // The two ways to Eve are closed separately: by her agent id before any run is fetched, and by
  // her run id once the record shows whose it is.
  assert.match(await look({ agentId: eve.id }), /^Error: Agent \S+ is not in the same org/)
  assert.match(await look({ runId: runOf(eve) }), /^Error: Run \S+ belongs to a cross-org agent/)
})
