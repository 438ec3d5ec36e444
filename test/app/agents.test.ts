/*
 * Follows two agents from their creation to a restart after the app was killed. The steps call
 * `tarvio` inside the page while the test decides what the model answers. An agent's ledger tells
 * when a run has ended, and a new call at the fake server tells when one has begun. The second
 * half leaves the model's answer open, so that one run can be stopped by the user and another cut
 * off by the kill.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { chat } from '../fakes/outside.ts'
import { findWindow } from './app-window.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
/**
 * Lives in the page as a global, so only functions handed to the page can read it.
 */
declare const seen: AgentStatusRow['status'][]

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('the user makes an agent, which works at once; another follows it, and a run that was cut off is not lost', async (t) => {
  const { app, launch, outside, page } = await openApp(t)
  outside.on(MODEL, chat(['Three tulips.']))

  const agentId = await page.evaluate(async () => {
    // The list and its listener come before the spawn, because the agent starts to work at once
    // and its first statuses would otherwise be missed.
    Object.assign(globalThis, { seen: [] })
    tarvio.onAgentStatusUpdate((agents) => void seen.push(agents[0]!.status))
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Counts the flowers' })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  })
  // An `idle` alone could date from before the first run, so `running` must have been seen as
  // well.
  await page.waitForFunction(() => seen.includes('running') && seen.at(-1) === 'idle')
  const runsOf = (id: string) => page.evaluate((agent) => tarvio.getAgentRunLedger(agent, 12), id)
  while ((await runsOf(agentId)).length === 0) await page.waitForTimeout(50)
  const ledger = await runsOf(agentId)
  assert.partialDeepStrictEqual(ledger, [{ status: 'completed', outputPreview: 'Three tulips.', source: 'direct' }])

  const followerId = await page.evaluate(async (upstream) => {
    const made = await tarvio.spawnAgent({ name: 'Bob', role: 'Waters the flowers' })
    if ('error' in made) throw new Error(made.error)
    const config = { upstreamAgentIds: [upstream] }
    await tarvio.updateAgent(made.agentId, { triggers: [{ id: 't', type: 'agent_completion', enabled: true, config }] })
    await tarvio.executeAgent(upstream, 'Count again')
    return made.agentId
  }, agentId)
  // Bob's first entry is the run that starts when he is made. The second is the one set off by
  // Ann's completion.
  while ((await runsOf(followerId)).length < 2) await page.waitForTimeout(50)
  assert.ok(outside.calls.some(({ body }) => /Bob.*Three tulips/s.test(JSON.stringify(body))))

  outside.on(MODEL, chat(['Four'], { end: 'hang' }))
  let calls = outside.calls.length
  // Not awaited here: the model's answer hangs, so the call is left pending until `stopAgent` ends
  // the run.
  const stopped = page.evaluate((id) => tarvio.executeAgent(id, 'Count for ever'), agentId)
  while (outside.calls.length === calls) await page.waitForTimeout(50)
  const [atWork] = await page.evaluate(() => tarvio.listAgents())
  assert.deepEqual([atWork?.status, atWork?.lastOutput], ['running', undefined], 'no answer to an earlier task')
  await page.evaluate((id) => tarvio.stopAgent(id), agentId)
  assert.equal((await stopped).success, false)

  calls = outside.calls.length
  page.evaluate((id) => tarvio.executeAgent(id, 'And now?'), followerId).catch(() => {}) // the page goes with the app
  while (outside.calls.length === calls) await page.waitForTimeout(50)
  await app.terminate('SIGKILL')
  launch()
  const reopened = await findWindow(t, '/')
  const agents = await reopened.evaluate(() => tarvio.listAgents())
  // Ann, whom the user stopped, stays `stopped` after the restart. Bob was only cut off, so he
  // comes back as `idle`, and neither is still shown as running.
  assert.deepEqual(
    agents.map(({ name, status, runState }) => [name, status, runState]),
    [
      ['Ann', 'stopped', 'idle'],
      ['Bob', 'idle', 'idle'],
    ],
  )
})
