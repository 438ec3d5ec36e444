/**
 * An agent decides by itself when it runs. It may list several schedules, but works by one, `schedule` in its record: the one
 * that was set last.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { cutText } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentConfig, AgentTrigger } from '../../agent-config.ts'
import { takeBack } from '../../manager/record/agent-records.ts'
import { getWebhookUrlForAgent } from '../../manager/triggers/agent-triggers.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutor, AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'

/** Each run begins with it. */
const MAX_TASK_LENGTH = 10_000
const SHOWN_OF_TASK = 100

export function createTriggerTools() {
  return {
    manage_cron: orAsBefore((params, setting) => {
      const [id, schedule, task] = [textOf(params['id']), textOf(params['schedule']), textOf(params['task'])]
      if (task.length > MAX_TASK_LENGTH) {
        return toolErrorResult(`The task is too long (max ${MAX_TASK_LENGTH} characters)`)
      }
      switch (params['action']) {
        case 'create':
          return createSchedule(schedule, task, setting)
        case 'update':
          return updateSchedule(id, { schedule, task }, setting)
        case 'delete':
          return deleteSchedule(id, setting)
        default:
          return listSchedules(setting)
      }
    }),

    manage_triggers: orAsBefore((params, setting) => {
      switch (params['action']) {
        case 'create':
          return createTrigger(textOf(params['type']), params['config'], setting)
        case 'delete':
          return deleteTrigger(textOf(params['id']), setting)
        default:
          return listTriggers(setting)
      }
    }),
  } satisfies AgentToolExecutors
}

/** On a full disk, the agent would go by what it has set up only until the next start. */
function orAsBefore(execute: (...call: Parameters<AgentToolExecutor>) => ToolAnswer): AgentToolExecutor {
  return tellingFailures((params, setting) => {
    const { config } = setting.parts.agent
    const before = structuredClone(config)
    try {
      return execute(params, setting)
    } catch (error) {
      takeBack(config, before)
      throw error
    }
  })
}

// ---- schedules

function listSchedules({ parts }: ToolSetting) {
  const lines = schedulesOf(parts.agent.config).map(
    ({ id, enabled, config }) =>
      `- [${id}] ${stateOf(enabled)} — ${textOf(config['expression'])}${toldOf(textOf(config['task']))}`,
  )
  return lines.join('\n') || 'No cron schedules configured.'
}

function createSchedule(schedule: string, task: string, setting: ToolSetting) {
  if (!schedule) return toolErrorResult('schedule is required for create')
  if (!parseCronExpression(schedule)) return refuseExpression(schedule)
  const id = addTrigger('cron', { expression: schedule, ...(task.trim() && { task }) }, setting)
  const { config, hooks } = setting.parts.agent
  const earlier = config.schedule
  config.schedule = schedule
  delete config.frequencyMode // which the user chose before there was this schedule
  hooks.onTriggersChanged()
  return [
    `Cron created: ${id} — ${schedule}`,
    ...(earlier && earlier !== schedule ? [`You run by it from now on, and no longer by ${earlier}.`] : []),
    ...tellOtherTasks(id, schedule, config),
  ].join('\n')
}

/** Whoever words the same task anew in each run would be told all of them at that time. */
function tellOtherTasks(id: string, schedule: string, config: AgentConfig): string[] {
  const others = schedulesOf(config).filter(
    (one) => one.id !== id && one.enabled && one.config['expression'] === schedule && one.config['task'],
  )
  const lines = others.map((one) => `- [${one.id}] ${cutText(textOf(one.config['task']), SHOWN_OF_TASK)}`)
  return lines.length > 0 ? ['At that time you also have these tasks. Delete those that say the same:', ...lines] : []
}

function updateSchedule(id: string, { schedule, task }: { schedule: string; task: string }, { parts }: ToolSetting) {
  const { config, hooks } = parts.agent
  if (!id) return toolErrorResult('id is required for update')
  const trigger = schedulesOf(config).find((one) => one.id === id)
  if (!trigger) return refuseId(id)
  if (schedule) {
    if (!parseCronExpression(schedule)) return refuseExpression(schedule)
    trigger.config = { ...trigger.config, expression: schedule }
    config.schedule = schedule
  }
  if (task.trim()) trigger.config = { ...trigger.config, task }
  hooks.onTriggersChanged()
  return `Cron ${id} updated.`
}

function deleteSchedule(id: string, { parts }: ToolSetting) {
  const { config, hooks } = parts.agent
  if (!id) return toolErrorResult('id is required for delete')
  if (!removeTrigger(id, config)) return refuseId(id)
  if (schedulesOf(config).length === 0) endSchedule(config)
  hooks.onTriggersChanged()
  return `Cron ${id} deleted.`
}

function refuseExpression(schedule: string) {
  return toolErrorResult(`Invalid cron expression: "${schedule}"`)
}

/** The oldest first. Records from elsewhere may hold anything among the triggers. */
function schedulesOf({ triggers }: AgentConfig): AgentTrigger[] {
  return triggers.filter((trigger) => trigger?.type === 'cron' && isRecord(trigger.config))
}

/** By which the agent may run. */
function listExpressions(config: AgentConfig): string[] {
  return schedulesOf(config).flatMap((trigger) => (trigger.enabled ? textOf(trigger.config['expression']) : []))
}

// ---- the other triggers

function listTriggers({ parts }: ToolSetting) {
  const triggers = parts.agent.config.triggers.filter(isRecord) as AgentTrigger[]
  const lines = triggers.map(({ id, type, enabled, config }) => {
    const { path, fromAgentId, task } = isRecord(config) ? config : {}
    return `- [${id}] ${type} ${stateOf(enabled)}${toldOf(textOf(path ?? fromAgentId ?? task))}`
  })
  return lines.join('\n') || 'No triggers configured.'
}

function createTrigger(type: string, given: unknown, setting: ToolSetting) {
  const config = isRecord(given) ? { ...given } : {}
  if (!type) return toolErrorResult('type is required')
  if (type === 'file_watch') {
    const path = textOf(config['path']).trim()
    if (!path) return toolErrorResult('config.path is required for file_watch triggers')
    // The agent names its files as its other tools do.
    config['path'] = path.startsWith('~') ? path : resolve(setting.currentCwd, path)
  }
  const id = addTrigger(type as AgentTrigger['type'], config, setting)
  const { hooks, config: agent } = setting.parts.agent
  hooks.onTriggersChanged()
  return `Trigger created: ${id}${noteOnTrigger(type, textOf(config['path']), agent.id)}`
}

/** What the agent has to know, or do, for the trigger to work. */
function noteOnTrigger(type: string, path: string, agentId: string): string {
  if (type === 'webhook') {
    return `\nA program on this computer starts a run with a POST to ${getWebhookUrlForAgent(agentId)}, with the bearer token that the user has given Tarvio at its start in TARVIO_LOCAL_AGENT_HTTP_TOKEN. One of less than 32 characters does not count. The same text twice within 15 minutes starts one run, unless each request has its own Idempotency-Key header.`
  }
  const place = path.replace(/^~(?=$|\/)/, () => homedir())
  return type === 'file_watch' && !existsSync(place)
    ? `\nThere is nothing at ${path} yet. It is watched as soon as it is there.`
    : ''
}

function deleteTrigger(id: string, { parts }: ToolSetting) {
  const { config, hooks } = parts.agent
  if (!id) return toolErrorResult('id is required for delete')
  if (!removeTrigger(id, config)) return refuseId(id)
  hooks.onTriggersChanged()
  return `Trigger ${id} deleted.`
}

// ----

/** Answers its id. Some agents set up again in each run what they do regularly: the one that is there stands for it. */
function addTrigger(type: AgentTrigger['type'], config: Record<string, unknown>, { parts }: ToolSetting): string {
  const { triggers } = parts.agent.config
  const known = triggers.find((one) => one?.type === type && one.enabled && isDeepStrictEqual(one.config, config))
  if (known) return known.id
  let time = parts.services.now()
  while (triggers.some((trigger) => trigger?.id === `${type}-${time}`)) time++ // two may be made in the same millisecond
  const id = `${type}-${time}`
  triggers.push({ id, type, enabled: true, config })
  return id
}

/** Whoever has misread an id would tell the user that the agent no longer runs by it. */
function refuseId(id: string) {
  return toolErrorResult(`Trigger ${id} not found`)
}

/** When the agent ran by it, it goes on by the newest schedule that is left. Answers whether it was there. */
function removeTrigger(id: string, config: AgentConfig): boolean {
  const before = listExpressions(config)
  const others = config.triggers.filter((trigger) => trigger?.id !== id)
  if (others.length === config.triggers.length) return false
  config.triggers = others
  const left = listExpressions(config)
  const { schedule = '' } = config
  if (before.includes(schedule) && !left.includes(schedule)) {
    const newest = left.at(-1)
    if (newest) config.schedule = newest
    else endSchedule(config)
  }
  return true
}

/** The editor would go on showing the agent as one that runs by the clock. */
function endSchedule(config: AgentConfig): void {
  delete config.schedule
  if (config.frequencyMode === 'on_schedule') delete config.frequencyMode
}

/** By which the agent tells one from another. */
function toldOf(purpose: string): string {
  return purpose && ` — ${cutText(purpose, SHOWN_OF_TASK)}`
}

function stateOf(enabled: boolean) {
  return enabled ? 'enabled' : 'disabled'
}
