import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { AgentSkillStore } from '../../main/agents/runtime/skills/agent-skill-store.ts'
import { SkillSelfMaintenance } from '../../main/agents/runtime/skills/skill-self-maintenance.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

test("a user's skill is improved by the agent, replaced with care and put back", async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.guardedSkillWrite('ann', 'Deploy', 'Build it, and then ship it.'))

  // As a second instance of the app, without windows, lets an agent do it.
  const agentSkillStore = new AgentSkillStore({
    locateAgentsFolder: () => join(device.home, '.tarvio/users/user_1/agents'),
    now: Date.now,
    log: assert.fail,
  })
  const context = { agentId: 'ann', getRunId: () => 'run-1', incrementAndGetCallCount: () => 1, maxCallsPerRun: 2 }
  await new SkillSelfMaintenance({ agentSkillStore, now: Date.now }).runSkillManage(context, {
    action: 'patch',
    name: 'deploy',
    old_string: 'Build it, and then ship it.',
    new_string: 'Build it, test it, and then ship it.',
    rationale: 'a broken build was shipped',
  })

  const seen = await page.evaluate(async () => {
    const [improved] = await tarvio.listAgentSkills('ann')
    const refused = await tarvio.guardedSkillWrite('ann', 'deploy', 'Ship it.')
    if (!('confirmationToken' in refused)) return { refused }
    const replaced = await tarvio.guardedSkillWrite('ann', 'deploy', 'Ship it.', 'user-edit', refused.confirmationToken)
    const [change] = await tarvio.listSkillEvolutionChanges('ann', 1)
    const rollback = await tarvio.rollbackEvolvedSkill('ann', 'deploy', change!.historyVersion!)
    const [restored] = await tarvio.listAgentSkills('ann')
    return { improved, replaced, rollback, restored: restored?.content === improved!.content }
  })
  assert.partialDeepStrictEqual(seen, {
    improved: { origin: 'evolved', body: '\nBuild it, test it, and then ship it.' },
    replaced: { ok: true, skill: { content: 'Ship it.' } },
    rollback: { ok: true, rolledBackToVersion: 2, newHistoryVersion: 3 },
    restored: true,
  })
})
