import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentConfig } from '../../agent-config.ts'

/** Adds what an agent has planned for the times of its schedule. One that the user has set says nothing of it. */
export function withScheduledTask(text: string, { schedule, triggers }: AgentConfig): string {
  const tasks = triggers.flatMap((trigger) => {
    if (trigger?.type !== 'cron' || !trigger.enabled || !isRecord(trigger.config)) return []
    const { expression, task } = trigger.config
    return expression === schedule && isText(task) && task ? [task] : []
  })
  return [text, ...new Set(tasks)].join('\n\n')
}
