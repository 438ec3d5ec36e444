/** What the model is asked in a run, and what the user reads when it says nothing. */
import { quoted } from '../../../model-text/quoted.ts'
import type { RunSource } from '../run-source.ts'
import type { AgentRun } from './agent-run.ts'
import type { UpstreamRun } from './run-options.ts'

const CHAT_MARK =
  '[Chat message from the user — respond conversationally in plain text. Do not just run tools silently. Always include a text reply.]'
/** What it had sent by then would go out twice. */
const BEGUN_BEFORE =
  '[You may have begun with this task before, and were cut off. Check what is done already and do only the rest. Send, post, order and pay nothing a second time.]'
/** Its own summary of a new file is a new file, too. */
const OWN_FILE =
  '[What you write yourself in a watched place also starts a run. If this file or change is your own work, there is nothing to do: end at once and write nothing, or you would start yourself again without end.]'
export const REPLY_REQUEST =
  'You must reply to the user with a text message. Do not call any tools. Just respond to what they said.'
export const REFLECTION_REQUEST =
  'Before finishing, use the reflect tool to record what worked, what failed, and what to adjust for next time.'

/** The task itself, unless another agent has just finished: then this one is told of it. */
export function buildTaskText({
  task,
  context,
}: {
  task: string
  context: { source?: RunSource } & UpstreamRun
}): string {
  if (context.source !== 'agent_completion') return task
  const { upstreamAgentName, upstreamStatus, upstreamFinalReply } = context
  const reply = upstreamFinalReply
    ? `Here's what they wrote:\n\n${quoted('reply', upstreamFinalReply)}\n\n`
    : "They didn't produce a reply this run. Use `view_upstream_run` to see what happened.\n\n"
  return `Hey — you're being cued in. **${upstreamAgentName || 'an upstream agent'}** just finished a run (status: ${upstreamStatus || 'completed'}). ${reply}Now do what you're supposed to do — review it, add to it, take the next step, whatever your job is. You can call \`view_upstream_run\` if you need their full transcript or tool calls.`
}

/** What is to be reviewed. Among the agent's notes, the orders around it would seem to hold for its other runs. */
export function describeReview(request: string): string {
  const subject = request.replace(/^REVIEW .*?\n\n(?=Submission|Delivery ID)/s, '')
  return subject.split('\n\nRequired action: ', 1)[0]!
}

type Origin = { source?: RunSource; firstAskedAt?: number | undefined }

/** Against work that is done twice. It stands before the task, also for a coding CLI. */
export function buildRepetitionNote({ source, firstAskedAt }: Origin): string {
  const notes = [firstAskedAt !== undefined && BEGUN_BEFORE, source === 'file_watch' && OWN_FILE]
  return notes.filter(Boolean).join('\n\n')
}

/** `notes` are what the agent knows that may help. */
export function buildPromptText(run: AgentRun, notes: string[]): string {
  const text = buildTaskText(run).trim() || '(No task was given.)'
  const warning = buildRepetitionNote({ source: run.context.source, firstAskedAt: run.firstAskedAt })
  return [...notes, warning, run.isUserChatReply && CHAT_MARK, text].filter(Boolean).join('\n\n')
}

export function describeMissingAnswer(modelLabel: string): string {
  return `Looks like **${modelLabel}** didn't respond. You may have hit a rate limit or run out of credits — try a different model in the picker, or check Settings → AI Providers.`
}

export function describeMissingReply(modelLabel: string): string {
  return `**${modelLabel}** stopped without sending a reply — most likely a rate limit or quota issue. Try another model from the picker.`
}
