/*
 * Tests the schedule and trigger tools by calling their executors on a test agent. The checks read
 * both the answer texts and config, the agent's record that the executors change in place. Each
 * test is one sequence: later steps rely on the ids, schedules and triggers that earlier ones
 * left.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { withScheduledTask } from '../../manager/triggers/scheduled-task.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createTriggerTools } from './trigger-tools.ts'

test('an agent runs by its newest schedule, and by the one before when that is deleted', async (t) => {
  let changes = 0
  let isDiskFull = false
  // Throws before it counts, so changes holds only the notifications that went through.
  const onTriggersChanged = () => {
    if (isDiskFull) throw new Error('ENOSPC')
    changes++
  }
  // The clock stands at 7, which makes ids predictable: the first schedule is cron-7, and the next
  // finds that taken and counts up to cron-8.
  const { caller, config } = await createTestToolbox(t, {
    hooks: { onTriggersChanged },
    services: { now: () => 7 },
  })
  const call = caller(createTriggerTools())
  assert.equal(await call('manage_cron', { action: 'list' }), 'No cron schedules configured.')
  const daily = '0 9 * * 1-5'
  const hourly = '0 * * * *'
  assert.equal(await call('manage_cron', { action: 'create', schedule: daily }), `Cron created: cron-7 — ${daily}`)
  assert.equal(
    await call('manage_cron', { action: 'create', schedule: hourly }),
    `Cron created: cron-8 — ${hourly}\nYou run by it from now on, and no longer by ${daily}.`,
  )
  // The same expression without a task equals what cron-8 holds, so its id comes back and no third
  // schedule is added.
  assert.match(await call('manage_cron', { action: 'create', schedule: hourly }), /^Cron created: cron-8/)
  assert.equal(config.schedule, hourly)
  assert.equal(
    await call('manage_cron', { action: 'list' }),
    `- [cron-7] enabled — ${daily}\n- [cron-8] enabled — ${hourly}`,
  )
  isDiskFull = true
  const before = structuredClone(config)
  // Both calls alter the record before the hook throws: the first sets the schedule back to daily,
  // the second gives cron-7 a task. Each must be undone completely.
  for (const args of [
    { action: 'create', schedule: daily },
    { action: 'update', id: 'cron-7', task: 'Sing' },
  ]) {
    assert.equal(await call('manage_cron', args), 'Error: ENOSPC')
    assert.deepEqual(config, before)
  }
  isDiskFull = false
  // The agent ran by cron-8, so it falls back to the newest one left, cron-7.
  await call('manage_cron', { action: 'delete', id: 'cron-8' })
  assert.equal(config.schedule, daily)
  const refused = await call('manage_cron', { action: 'update', id: 'cron-7', schedule: '@daily' })
  assert.equal(refused, 'Error: Invalid cron expression: "@daily"')
  for (const action of ['update', 'delete']) {
    assert.equal(await call('manage_cron', { action, id: 'x' }), 'Error: Trigger x not found')
  }
  assert.equal(config.schedule, daily)
  // Three creates, the repeated one included, and one delete. Failed and refused calls do not
  // count.
  assert.equal(changes, 4)
  await call('manage_cron', { action: 'update', id: 'cron-7', schedule: hourly, task: 'Water the roses' })
  assert.equal(config.schedule, hourly)
  assert.equal(withScheduledTask('It is time.', config), 'It is time.\n\nWater the roses')
  // No trigger has the daily expression any more, so no task is added.
  assert.equal(withScheduledTask('It is time.', { ...config, schedule: daily }), 'It is time.')
  // Another task makes it a new trigger, and cron-8 is free again. The hourly expression was
  // already in use, so the answer names only the other task at that time.
  assert.equal(
    await call('manage_cron', { action: 'create', schedule: hourly, task: 'Give the roses water' }),
    `Cron created: cron-8 — ${hourly}\nAt that time you also have these tasks. Delete those that say the same:\n- [cron-7] Water the roses`,
  )
  await call('manage_cron', { action: 'delete', id: 'cron-8' })
  // Deleting the last schedule has to clear this mode along with the schedule.
  config.frequencyMode = 'on_schedule'
  assert.equal(await call('manage_cron', { action: 'delete', id: 'cron-7' }), 'Cron cron-7 deleted.')
  assert.deepEqual([config.schedule, config.frequencyMode, config.triggers], [undefined, undefined, []])
})

test('an agent watches files, and its schedule stays when it ends that', async (t) => {
  // This schedule has no cron trigger behind it, so removing other triggers must leave it alone.
  const { caller, config, getSetting } = await createTestToolbox(t, { config: { schedule: '0 9 * * *' } })
  const call = caller(createTriggerTools())
  const create = { action: 'create', type: 'file_watch' }
  assert.equal(await call('manage_triggers', { action: 'create' }), 'Error: type is required')
  const missing = 'Error: config.path is required for file_watch triggers'
  assert.equal(await call('manage_triggers', { ...create, config: { path: ' ' } }), missing)
  const hook = await call('manage_triggers', { action: 'create', type: 'webhook' })
  assert.match(hook, /^Trigger created: webhook-\d+\n.* a POST to http:\/\/127\.0\.0\.1:8588\/hooks\/ann, /)
  // Emptied so that the next trigger made is the first in the list.
  config.triggers = []
  const made = await call('manage_triggers', { ...create, config: { path: '/new' } })
  const { id } = config.triggers[0]!
  assert.match(made, new RegExp(`^Trigger created: ${id}\nThere is nothing at /new yet`))
  assert.equal(await call('manage_triggers', { action: 'list' }), `- [${id}] file_watch enabled — /new`)
  // The folder exists, so the answer ends after the id, and the relative path is stored as an
  // absolute one.
  mkdirSync(join(getSetting().currentCwd, 'reports'))
  assert.match(await call('manage_triggers', { ...create, config: { path: 'reports' } }), /^Trigger created: \S+$/)
  const watched = config.triggers.map((trigger) => trigger.config['path'])
  assert.deepEqual(watched, ['/new', join(getSetting().currentCwd, 'reports')])
  // Each delete puts a new array in config.triggers, so the loop goes on undisturbed over the one
  // it began with.
  for (const trigger of config.triggers) {
    assert.match(await call('manage_triggers', { action: 'delete', id: trigger.id }), /^Trigger .* deleted\.$/)
  }
  assert.deepEqual([config.schedule, config.triggers], ['0 9 * * *', []])
})
