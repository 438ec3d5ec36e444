import assert from 'node:assert/strict'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { ScriptedRun } from '../../../agents/manager/manager-fixture.ts'
import { createTestManager } from '../../../agents/manager/manager-fixture.ts'
import { AgentSkillStore } from '../../../agents/runtime/skills/agent-skill-store.ts'
import type { ChannelStore } from '../../../channels/index.ts'
import { createOrganisation } from '../../../organisation/create-organisation.ts'
import type { ToolTurn } from '../../builtin-tool.ts'
import { turn } from '../tools-fixture.ts'
import { createAgentTools } from './index.ts'
import { SpawnPlans } from './spawn-plans.ts'

// biome-ignore lint/suspicious/noExplicitAny: each tool answers a record of its own.
type Output = Record<string, any>

/** The tools of the main chat over real agents, whose runs are scripted. */
async function openChat(t: TestContext, work: (run: ScriptedRun) => { output: string } | Promise<{ output: string }>) {
  // An object, so that a test can move the time after the tools were made. The plans and the skill
  // store read it through `now`, while the organisation uses the real time.
  const clock = { now: Date.UTC(2026, 0, 1) }
  const now = () => clock.now
  const log = () => {}
  // Tests change orgId to show another organisation to the user. getActiveOrgId reads it anew
  // whenever it is called.
  const screen: { orgId: string | null } = { orgId: null }
  // The organisation and the manager need each other. `office` is declared further down, so it is
  // reached through functions, and these must not be called before createTestManager has returned.
  const organisation = createOrganisation({
    locate: (folder = '') => join(office.account.folder, folder),
    agentManager: () => office.manager,
    channelSeeder: () => ({ onDivisionCreated() {}, ensureMainForOrg() {}, ensureDivisionChannel() {} }) as never,
    organisationMemories: { moveAgentMemories() {} },
    now: Date.now,
    log,
  })
  const keys = [{ id: 'user-openai', type: 'openai-key', isActive: true, models: ['gpt-5.4'] }] // agents then work without a coding CLI
  const providerManager = { hasModel: () => true, isCustomApiModel: () => false, listProviders: () => keys as never }
  const office = createTestManager(t, work, { ...organisation, providerManager })
  await office.manager.loadAll()
  // Message 20 has 10,000 characters, to test the limits on length. Those with an odd index come
  // from an agent, and no agent has the id "gone".
  const messages = Array.from({ length: 30 }, (_, index) => ({
    body: index === 20 ? 'long '.repeat(2_000) : `message ${index}`,
    authorKind: index % 2 ? 'agent' : 'user',
    authorId: 'gone',
    createdAt: index,
  }))
  const accountSubscriptions = { waitForAgent: <Answer>(answer: Promise<Answer>) => answer }
  const getActiveOrgId = () => screen.orgId
  const services = { ...organisation, agentManager: office.manager, accountSubscriptions, getActiveOrgId }
  const sprites: string[][] = []
  // Answers of the office server, used up in order: one that names a sprite, then one that names
  // none.
  const drawings = ['{"name": "pirate"}', '{}']
  const tools = createAgentTools({
    ...services,
    spawnPlans: new SpawnPlans({ ...services, now, log, logError: log }),
    agentSkillStore: new AgentSkillStore({ locateAgentsFolder: () => office.locate(), now, log }),
    agentSprites: { setAgentSprite: (...sprite: string[]) => sprites.push(sprite) } as never,
    sideBackends: { openOffice: async () => {} },
    channelStore: {
      listChannels: () => [{ id: 'c', name: 'email_security' }],
      // Newest first, so the limit keeps the latest ones.
      listMessages: (_: string, { limit = 0 }) => messages.toReversed().slice(0, limit),
    } as unknown as ChannelStore,
    environment: { FAL_API_KEY: 'secret-key' },
    // Once the prepared answers are used up, the server fails and repeats the request in its
    // answer. That is how the last test can see whether the key gets through to the model.
    fetch: async (_, request) => {
      const answer = drawings.shift()
      return new Response(answer ?? `bad request: ${request?.body}`, { status: answer ? 200 : 500 })
    },
    log,
  })
  // Calls that name no turn share the same `turn` object, and so count as one turn of the chat.
  const call = async (name: keyof typeof tools, args: object = {}, during: ToolTurn = turn): Promise<Output> =>
    tools[name](args as never, during)
  return { ...organisation, office, call, clock, screen, sprites, messages }
}

test('an agent is made once the user has agreed to its plan, only once, and begins in the right department', async (t) => {
  const { call, clock, screen, orgChartOperations, orgFiles, office } = await openChat(t, () => ({ output: 'hi' }))
  screen.orgId = orgChartOperations.createOrg('Second', 'standard_agent_org').id
  // Differs from `turn` in nothing but its signal, and that is enough for the plans to take it as
  // a later turn.
  const nextTurn = { ...turn, signal: new AbortController().signal }
  // The 5 is no list of names. The plan is made all the same.
  const wanted = { name: 'Ada', role: 'Writes posts', department: 'marketing', budgetPerDay: 200_000, wakeOnAgents: 5 }
  const plan = await call('spawn_agent', wanted)
  assert.match(
    plan.summary,
    /^I'll create a Worker agent in marketing:\n- Name: Ada\n[\s\S]*200,000 tokens[\s\S]*agent\?$/,
  )
  assert.equal(office.manager.agents.size, 0)

  const confirm = (planId: string, during = nextTurn) => call('spawn_agent', { confirmed: true, planId }, during)
  // A plan can't be confirmed in the turn that made it, or the model could agree in the user's
  // place.
  assert.match((await confirm(plan.planId, turn)).error, /^The user has not seen this plan/)
  // Both confirmations are under way at once. The first takes the plan and the second finds none,
  // so there is one Ada and not two.
  const made = await Promise.all([confirm(plan.planId), confirm(plan.planId)])
  assert.partialDeepStrictEqual(made[0], { ok: true, name: 'Ada', department: 'Marketing', schedule: 'one-time' })
  assert.match(made[1].error, /^No pending plan found/)
  const { orgId, divisionId } = office.manager.getAgentConfig(made[0].agentId)!
  assert.deepEqual(
    [orgId, orgFiles.listDivisions().find(({ id }) => id === divisionId)?.name],
    [screen.orgId, 'Marketing'],
  )
  // The new agent starts at once, with its role as its first task.
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    ['Writes posts'],
  )

  const { planId } = await call('spawn_agent', { name: 'Bob', role: 'Sells', department: 'Promotion' })
  screen.orgId = 'default-org' // the user looks at another organisation before they agree
  // Bob belongs where his plan was made. The check below looks for his department in the second
  // organisation, though the default one was on screen when the user agreed.
  const { agentId, department } = await confirm(planId)
  screen.orgId = orgId
  const promotion = orgFiles.readOrgDepartments().find((unit) => unit.name === department && unit.orgId === orgId)
  assert.ok(promotion?.agentIds?.includes(agentId))

  const late = await call('spawn_agent', { ...wanted, parentAgentId: 'ada' })
  assert.match(late.summary, /\n- Reports to: Ada\n/)
  const externalContext = { connector: 'telegram', accountId: 'default', threadKey: '7' } as const
  // An agent to wait for is looked up when the plan is made, so an unknown name fails before the
  // user is asked.
  assert.match((await call('spawn_agent', { ...wanted, wakeOnAgents: ['Zoe'] })).error, /^Agent "Zoe" not found/)
  const follower = { ...wanted, name: 'Eve', wakeOnAgents: ['the Ada agent'] }
  const fromPhone = await call('spawn_agent', follower, { ...turn, externalContext })
  // One millisecond more than five minutes. The plan made in the chat has expired by then, but the
  // one that came by Telegram can still be confirmed.
  clock.now += 300_001
  assert.match((await confirm(late.planId)).error, /already expired/)
  const eve = await confirm(fromPhone.planId)
  assert.partialDeepStrictEqual(eve, { ok: true, name: 'Eve' })
  const [trigger] = office.manager.getAgentConfig(eve.agentId)!.triggers
  // The trigger holds Ada's id, although the plan called her "the Ada agent".
  assert.deepEqual(trigger?.config, { upstreamAgentIds: [made[0].agentId] })

  const first = await call('spawn_agent', { name: 'Researcher', role: 'Reads' })
  // The writer waits for a researcher who is still only a plan. The name becomes an id once both
  // are confirmed, and the researcher has to come first.
  const second = await call('spawn_agent', { name: 'Writer', role: 'Writes', wakeOnAgents: ['researcher'] })
  const [researcher, writer] = [await confirm(first.planId), await confirm(second.planId)]
  const { triggers } = office.manager.getAgentConfig(writer.agentId)!
  assert.deepEqual(triggers[0]?.config, { upstreamAgentIds: [researcher.agentId] })
  // Both rounds use the same names. In the second there is already a Lead in the other
  // organisation, and the member must still get the one from its own.
  for (const organisation of [orgId, 'default-org']) {
    screen.orgId = organisation
    const lead = await call('spawn_agent', { name: 'Lead', role: 'Leads', isManager: true })
    const member = await call('spawn_agent', { name: 'Member', role: 'Works', parentAgentId: 'lead' })
    // Being refused does not use up the plan: the same one is confirmed in the next line, after
    // its manager's.
    assert.match((await confirm(member.planId)).error, /Confirm that agent's plan first/)
    const [leading, working] = [await confirm(lead.planId), await confirm(member.planId)]
    assert.equal(office.manager.getAgentConfig(working.agentId)!.parentAgentId, leading.agentId)
  }
  assert.ok(!office.runs.some(({ task }) => task === 'Leads'), 'without its team it would hire another')
  const unclear = await call('spawn_agent', { name: 'X', role: 'x', schedule: 'every morning at 8' })
  // The model is told to correct the schedule by itself instead of bothering the user with it.
  assert.match(`${unclear.errors} ${unclear.instruction}`, /not a valid cron.* Do not ask the user/)
  assert.match((await call('spawn_agent', { confirmed: true })).error, /^Missing planId/)
})

test('the chart is arranged in words, and what is refused is told as the tools tell it', async (t) => {
  const { orgChartOperations, call, screen, orgFiles, office } = await openChat(t, () => ({ output: '' }))
  const boss = await call('create_agent_in_dept', { name: 'Boss', departmentName: 'Promotion', isManager: true })
  // The department is found in spite of the small letter, and the unknown model is replaced, which
  // the note tells.
  const worker = await call('create_agent_in_dept', { name: 'Ada', departmentName: 'promotion', model: 'claude opus' })
  assert.match(worker.note, /^It works with claude-sonnet-4-6: there is no "claude opus"/)
  assert.deepEqual([boss.asManager, worker.success, worker.divisionName], [true, true, 'Marketing'])
  const find = (name: string) => orgFiles.readOrgDepartments().find((department) => department.name === name)
  // A manager is kept in managerId and is not among the agentIds.
  assert.deepEqual([find('Promotion')?.managerId, find('Promotion')?.agentIds], [boss.agentId, [worker.agentId]])

  await call('create_division', { name: 'Space' })
  // Each row is a tool, its arguments and a piece of the expected answer. They run in order on the
  // same Ada, so rows can't be moved freely: the second "hourly" changes nothing because of the
  // first, and the last row needs the stop before it.
  const moves = [
    ['move_agent_to_dept', { agentName: 'ada', departmentName: 'General', divisionName: 'Space' }, 'success'],
    ['move_agent_to_dept', { agentName: 'Eve', departmentName: 'General' }, 'Agent "Eve" not found'],
    ['add_department_in_division', { name: 'Moon', divisionName: 'Sea' }, 'Division "Sea" not found'],
    ['assign_agent_as_manager', { agentName: 'Ada', scope: 'king' }, 'Invalid scope "king"'],
    ['assign_agent_as_manager', { agentName: 'Ada', scope: 'division', scopeName: 'space' }, 'success'],
    ['set_agent_department', { agent_name: 'Ada', department: 'Income' }, 'success'],
    ['move_agent_to_org', { agentName: 'Ada', targetOrgId: 'nowhere' }, 'Target org "nowhere" not found'],
    [
      'update_agent',
      { agent_name: 'Ada', schedule: 'hourly', department: 'Quality', name: '' },
      'schedule, department',
    ],
    ['update_agent', { agent_name: 'Ada', schedule: 'hourly' }, 'No changes needed'],
    ['update_agent', { agent_name: 'Ada', budgetPerDay: 900_000 }, 'budgetPerDay'],
    ['update_agent', { agent_name: 'Ada', schedule: 'now and then' }, 'not a valid cron expression'],
    ['update_agent', { agent_name: 'Ada' }, 'No updates provided'],
    ['stop_agent', { agent_name: 'Ada' }, 'success'],
    ['update_agent', { agent_name: 'Ada', schedule: 'daily' }, 'It is stopped, and does nothing by its schedule'],
  ] as const
  for (const [tool, args, answer] of moves) {
    const output = await call(tool, args)
    // A refusal is searched in its `error`, anything else in the whole answer as JSON.
    assert.ok((output.error ?? JSON.stringify(output)).includes(answer), `${tool}: ${JSON.stringify(output)}`)
  }
  // "Quality" in the table has led to the department called Review.
  assert.deepEqual(find('Review')?.agentIds, [worker.agentId])
  await call('assign_agent_as_manager', { agentName: 'Boss', scope: 'department', scopeName: 'Review' })

  const boards = [null, 'default-org', 'gone'] // the last one stands for an organisation that was just deleted
  for (const orgId of boards) {
    screen.orgId = orgId
    assert.partialDeepStrictEqual(await call('list_org_board'), { org: { id: 'default-org' } })
  }
  // The name has 12,000 characters, too many for the board, which then gives the number of workers
  // instead of naming them.
  const { id: crowdId } = await office.manager.records.createAgent({ name: 'Crowd '.repeat(2_000), role: 'works' })
  const { divisions } = await call('list_org_board')
  assert.equal(divisions[0].departments[0].workers, 1)
  await call('delete_agent', { agent_id: crowdId })
  // The screen is still on "gone", where there are no agents.
  assert.deepEqual(await call('list_agents'), { summary: 'No agents created yet.' })
  screen.orgId = null
  assert.match(
    (await call('list_agents')).summary,
    /^🟡 Boss — Created \(id: boss-\w+, department: Review, .*MANAGER[\s\S]*\n\n🔴 Ada — .*\n *Reports to: Boss\n/,
  )
  const { id: orgId } = orgChartOperations.createOrg('Second')
  await call('assign_agent_as_manager', { agentName: 'Boss', scope: 'executive' })
  assert.match((await call('list_agents')).summary, /Boss — .*department: Owner office, /)
  const seated = { isManager: true, department: 'Owner office' }
  assert.partialDeepStrictEqual(await call('check_agent_status', { agent_name: 'Boss' }), seated)
  await call('update_agent', { agent_name: 'Boss', goal: 'long '.repeat(2_000) })
  // The goal of 10,000 characters leaves no room for details. The pattern allows exactly one line
  // for each agent.
  assert.match((await call('list_agents')).summary, /^🟡 Boss — .*\n🔴 Ada — .*$/)
  const namesake = await office.manager.records.createAgent({ name: 'Ada', role: 'writes', orgId })
  const refusal = new RegExp(`^Nobody was deleted.*${namesake.id} \\(in ${orgId}\\)`)
  // No organisation is on screen, so both Adas count as near and neither may go.
  assert.match((await call('delete_agent', { agent_name: 'Ada' })).error, refusal)
  screen.orgId = 'default-org'
  await call('delete_agent', { agent_name: 'Ada' })
  // On screen there is no Ada left. The name now leads to her namesake in the other organisation,
  // who must not go in her place, so the refusal is the same as before.
  assert.match((await call('delete_agent', { agent_name: 'Ada' })).error, refusal)
  await call('delete_agent', { agent_id: namesake.id })
  // "Bossy" holds "Boss" only as a piece of a longer word, so it names nobody.
  assert.match((await call('delete_agent', { agent_name: 'Bossy' })).error, /^Agent not found/)
  assert.equal(office.manager.agents.size, 1)
})

test('agents work when asked, and the chat can be stopped while they do', async (t) => {
  const { call, office } = await openChat(t, ({ task }) => {
    // The run has an output and yet counts as failed, because `unanswered` gives a reason.
    if (task === 'fail') return { output: task, unanswered: 'The key was refused' }
    return task === 'hang' ? new Promise(() => {}) : { output: task }
  })
  const ada = await office.manager.records.createAgent({ name: 'Ada', role: 'writes' })
  const context = { connector: 'telegram' as const, accountId: 'a', threadKey: 't' }
  const byPhone = { ...turn, externalContext: context }
  const long = 'x'.repeat(600)
  // An output of 600 characters arrives in two fields, 500 and 100, and none of it is lost.
  assert.partialDeepStrictEqual(await call('run_agent', { agent_name: 'Ada', task: long }, byPhone), {
    ...{ output: 'x'.repeat(500), output_continued: 'x'.repeat(100) },
  })
  // The run keeps the place that the request came from, so that its answer can find the way back.
  assert.deepEqual(office.runs[0]?.options.externalContext, context)
  assert.equal((await call('check_agent_status', { agent_name: 'Ada' })).lastOutput, long)
  ada.status = 'paused'
  // A paused agent can be restarted. With no message given, its role is the task.
  assert.deepEqual(await call('restart_agent', { agent_name: 'ada agent' }), {
    ...{ success: true, status: 'executed', output: 'writes', agent: 'Ada' },
  })
  const failures = await Promise.all([
    call('run_agent', { agent_name: 'Ada', task: 'fail' }),
    call('restart_agent', { agent_name: 'Ada', message: 'fail' }),
    call('message_agent', { agent_name: 'Ada', message: 'fail' }),
  ])
  // All three tools tell the reason alone, without the output of the failed run.
  assert.deepEqual(failures, Array(3).fill({ error: 'The key was refused' }))
  assert.match((await call('list_agents')).summary, /Last run: failed, \w+day, /)
  assert.partialDeepStrictEqual(await call('check_agent_status', { agent_id: ada.id }), {
    name: 'Ada',
    customTools: 'none',
  })

  const stop = new AbortController()
  const waiting = call('run_agent', { agent_name: 'Ada', task: 'hang' }, { ...turn, signal: stop.signal })
  // The tool is still waiting for whenLoaded at this point, so the signal is already aborted when
  // its work begins. The listener alone would miss that; untilStopped also looks at `aborted`.
  stop.abort()
  assert.deepEqual(await waiting, { error: 'The user has stopped waiting. The agent goes on.' })
  // The hanging run goes on although nobody waits for it, so the next task has to queue behind it.
  assert.equal((await call('run_agent', { agent_name: 'Ada', task: 'later', wait: false })).status, 'queued')
  // Five runs have ended: the long one, the restart and three failures. The long task is cut to
  // 240 characters, but its output is told in full, as it is no longer the agent's last one.
  assert.partialDeepStrictEqual((await call('check_agent_status', { agent_name: 'Ada' })).runs, [
    { task: 'x'.repeat(240), status: 'completed', output: long },
    ...[{ task: 'writes' }, { task: 'fail', status: 'failed' }, { task: 'hang', status: 'running' }],
    { task: 'later', status: 'queued' },
  ])
})

test('the newest messages of a channel are read, and an agent learns skills', async (t) => {
  const { call, office, messages: channelMessages } = await openChat(t, () => ({ output: '' }))
  const { messages } = await call('read_channel_messages', { channel_name: '#Email-Security', limit: 2 })
  // The two newest are given, the older one first. The unknown agent appears by its id.
  assert.equal(messages, '[1970-01-01T00:00:00.028Z] User: message 28\n[1970-01-01T00:00:00.029Z] gone: message 29')
  const all = await call('read_channel_messages', { channel_name: 'email_security', limit: 30 })
  // Messages 21 to 29 fit. Number 20 is too long, so it is left out with the 20 before it, which
  // makes 21.
  assert.match(String(all.messages), /^\[21 older ones left out: too long\]\n[^\n]+message 21\n[\s\S]*message 29$/)
  // The long message is now the newest. It is cut instead of left out, or the answer would be
  // empty.
  channelMessages.push({ ...channelMessages[20]!, createdAt: 30 })
  const last = await call('read_channel_messages', { channel_name: 'email_security', limit: 1 })
  assert.match(last.messages, /^\[1970-01-01T00:00:00.030Z\] User: long [^\n]+\n\[truncated\]$/)
  assert.match((await call('read_channel_messages', { channel_name: 'news' })).error, /in this org: email_security$/)

  await office.manager.records.createAgent({ name: 'Ada', role: 'writes' })
  const skill = { skill_name: 'Weekly Report', description: 'For\nreports', instructions: 'Be short.' }
  // The skill must not end up with Ada just because there is no Eve.
  assert.match((await call('add_agent_skill', { agent_name: 'Eve', ...skill })).error, /Available agents: Ada\.$/)
  const added = await call('add_agent_skill', { agent_name: 'Ada', ...skill })
  assert.partialDeepStrictEqual(added, { skill: { name: 'weekly-report', description: 'For reports' } })
  assert.equal((await call('list_agent_skills', { agent_name: 'Ada' })).count, 1)
  // The skill is stored as "weekly-report", and is still found by the words it was added with.
  assert.equal((await call('remove_agent_skill', { agent_name: 'Ada', skill_name: 'Weekly Report' })).success, true)
})

test('a figure is drawn by the office server, whose errors never show the key', async (t) => {
  const { call, office, sprites } = await openChat(t, () => ({ output: '' }))
  const { id } = await office.manager.records.createAgent({ name: 'Ada', role: 'writes' })
  const draw = () => call('generate_character', { agent_name: 'Ada', appearance: 'a pirate' })
  assert.equal((await draw()).sprite, 'pirate')
  // The server's second answer names no sprite, so the agent gets one called after its own id.
  await draw()
  assert.match((await draw()).error, /^Character generation failed \(500\): bad request: [\s\S]*\[key\]/)
  await call('edit_character', { agent_name: 'Ada', sprite: 'nova' })
  assert.match(
    (await call('edit_character', { agent_name: 'Ada', sprite: 'Nova' })).error,
    /^Invalid sprite name "Nova"/,
  )
  // Neither the failed drawing nor the refused "Nova" has changed the figure.
  assert.deepEqual(sprites, [
    [id, 'pirate'],
    [id, `custom-${id}`],
    [id, 'nova'],
  ])
})
