/*
 * Feeds sample output of coding CLIs to humanizeCliError and isUnknownSessionError and checks what
 * they make of it. Two tables hold the samples, and a loop turns each row into a test of its own,
 * so a new case needs only a new row. The first table also guards the order of the rules, as some
 * of its texts fit more than one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { humanizeCliError, isUnknownSessionError } from './cli-errors.ts'

/**
 * 'ECONNRESET after 401' fits both the network rule and the login rule, and the network rule wins
 * because it stands first. In the id '7d4290a1-4031-4a', 429 and 403 touch further hex digits, so
 * neither counts as a status and the text is merely quoted.
 */
const failures = [
  { printed: '\x1b[31m2027-01-01T10:00:00.123Z  \x1b[0m\n', says: 'finished without producing a reply' },
  { printed: 'invalid_token from https://mcp.notion.com/mcp', says: 'your Notion connection — the access token' },
  { printed: 'rmcp::transport 401 http://localhost:80/', says: "couldn't reach one of your MCP connectors" },
  { printed: 'Transport channel closed https://10.0.0.1/ https://api.linear.app', says: 'the Linear MCP server' },
  { printed: 'ECONNRESET after 401', says: "couldn't reach the network" },
  { printed: 'Error: 429 Too Many Requests', says: 'hit a rate limit' },
  { printed: 'You’ve hit your usage limit. Upgrade, or try again at 4:07 PM.', says: 'or try again at 4:07 PM.' },
  { printed: 'Quota exceeded. Check your plan and billing details.', says: /^Quota exceeded. Check your plan/ },
  {
    printed:
      '[API Error: You have exhausted your capacity on this model. Your quota will reset after 2h.]\nstatus: 429',
    says: /^You have exhausted your capacity on this model. Your quota will reset after 2h.$/,
  },
  { printed: 'API Error: 529 {"type":"error","error":{"type":"overloaded_error"}}', says: 'down or overloaded' },
  { printed: "ran out of room in the model's context window", says: 'context is too large' },
  { printed: 'input exceeds the model context', says: 'context is too large' },
  { printed: 'Not logged in · Please run /login', says: "isn't authenticated" },
  { printed: 'Manual authorization is required but nobody is here.', says: "isn't authenticated" },
  { printed: 'Internal error, request id: 7d4290a1-4031-4a', says: 'ran into an issue', recognized: false },
  {
    printed: `status 400: ${JSON.stringify({ error: { message: '{"detail":"No model of that name. Bye"}' } })}, url: http://a`,
    says: /^Codex ran into an issue: No model of that name\.$/,
    recognized: false,
  },
  { printed: 'HTTP 403', says: "isn't authenticated" },
  { printed: 'ERROR boom. More detail here', says: /^Codex ran into an issue: boom\.$/, recognized: false },
]
for (const { printed, says, recognized = true } of failures) {
  test(`'${JSON.stringify(printed)}' is told as '${says}'`, () => {
    // The name of the CLI is left out, so the default 'Codex' is what the patterns above expect.
    const error = humanizeCliError(printed)
    // A string in `says` may stand anywhere in the message and is escaped, so its dots are plain
    // dots. A pattern can also pin down the start and the end.
    assert.match(error.message, typeof says === 'string' ? new RegExp(RegExp.escape(says)) : says)
    assert.equal(error.recognized, recognized)
  })
}

/**
 * The last row has 'session' and 'not found' on different lines. The dot in the patterns doesn't
 * cross a line break, so the two aren't read together.
 */
const endings = [
  { printed: 'No conversation found with session ID: 1', isUnknown: true },
  { printed: 'Error: thread/resume failed: no rollout found for thread id 1', isUnknown: true },
  { printed: 'Error resuming session: 1', isUnknown: true },
  { printed: 'Invalid session identifier "1".', isUnknown: true },
  { printed: 'The session went well.\nThe file was not found.', isUnknown: false },
]
for (const { printed, isUnknown } of endings) {
  test(`'${printed}' means that the conversation ${isUnknown ? 'is gone' : 'may be there'}`, () => {
    assert.equal(isUnknownSessionError(printed), isUnknown)
  })
}
