/** The lines that Claude Code takes with `--input-format stream-json`. Each ends as a line must. */
import { randomUUID } from 'node:crypto'

export function claudeMessage(text: string, sessionId?: string | null): string {
  return inputLine({
    type: 'user',
    message: { role: 'user', content: text.toWellFormed() }, // the service refuses half an emoji
    ...(sessionId && { session_id: sessionId }),
  })
}

/** Answers a `permission_request`, whose input an approval repeats. */
export function claudeApproval(questionId: string, input: Record<string, unknown>): string {
  return controlResponse(questionId, { behavior: 'allow', updatedInput: input })
}

/** `interrupt` also ends the turn, so that the user has the next word. */
export function claudeRefusal(questionId: string, message: string, { interrupt = false } = {}): string {
  return controlResponse(questionId, { behavior: 'deny', message, ...(interrupt && { interrupt }) })
}

type ClaudeControl =
  { subtype: 'interrupt' } | { subtype: 'set_model'; model: string } | { subtype: 'set_permission_mode'; mode: string }

export function claudeControl(request: ClaudeControl): string {
  return inputLine({ type: 'control_request', request_id: randomUUID(), request })
}

function controlResponse(questionId: string, response: object): string {
  return inputLine({ type: 'control_response', response: { subtype: 'success', request_id: questionId, response } })
}

function inputLine(line: object): string {
  return `${JSON.stringify(line)}\n`
}
