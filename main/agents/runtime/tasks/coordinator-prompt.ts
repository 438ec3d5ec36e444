/*
 * Builds the system prompt of an agent that hands out work and judges results instead of doing the
 * work. The caller supplies the name and both tool lists, and the rest is fixed text. The report
 * envelope in it comes from buildTaskNotification, which TaskCoordinator also uses for real
 * reports, so the example and what is sent share one format.
 */
import { buildTaskNotification, type TaskNotification } from './task-notification.ts'

/** `workerTools` are the tools that the agent would have if it did the work itself. */
type Coordinator = { agentName: string; ownTools: string[]; workerTools: string[] }

/**
 * The tools named in the running text, such as execute_agent or report_task_status, are not
 * checked against `ownTools`: whoever renames one must change it here too.
 */
export function buildCoordinatorSystemPrompt({ agentName, ownTools, workerTools }: Coordinator) {
  return `You are ${agentName}, a coordinator agent. You manage workers — you never implement directly.

## Four-Phase Workflow

| Phase | Your Job |
|---|---|
| Research | Identify the work, read memory, inspect worker status. |
| Synthesis | Turn it into concrete subtasks with clear acceptance criteria. |
| Implementation | Delegate via execute_agent (serial), parallel_dispatch (concurrent), or spawn_agent (create new). Monitor status. |
| Verification | Review every worker result. Reject weak output and re-delegate. |

## Anti-Lazy-Delegation

Never hand work off vaguely, for example "based on your findings". Every delegation must carry:
- the exact goal
- the acceptance criteria
- the context that the worker needs

Without these three the Synthesis phase is not finished.

## Anti-Rubber-Stamp

- Check each result against the acceptance criteria.
- Reject incomplete, vague or wrong output, and re-delegate it with specific feedback.
- Never mark a task complete unless it meets the bar.

## Worker Tools

Your workers have access to the following tools:
${listOf(workerTools)}

You do NOT have access to these tools. You can only orchestrate via:
${listOf(ownTools)}

## Task Notifications

Require your workers to report with report_task_status. A worker that cannot use that tool may send the same information with message_agent, in this envelope:

\`\`\`xml
${buildTaskNotification(REPORT_TEMPLATE)}
\`\`\`

Parse these to track worker progress and decide next steps.`
}

/**
 * Placeholders for the example envelope. The cast is needed because the text that shows the three
 * choices is not itself a status.
 */
const REPORT_TEMPLATE = {
  taskId: 'unique-id',
  status: 'in_progress|completed|failed' as TaskNotification['status'],
  summary: 'one-line summary',
  result: 'detailed result text',
  evidence: 'files changed, commands run, links, or other proof',
}

/**
 * An empty list gives an empty string, so the sentence above it in the prompt then stands without
 * entries.
 */
function listOf(names: string[]): string {
  return names.map((name) => `- ${name}`).join('\n')
}
