import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CUA_TOOLS } from '../../../local-bridge/cua-tools.ts'
import type { RunTaskOptions } from '../pipeline/run-task-options.ts'
import { buildChatReplyDirective } from './run-directives.ts'

test('an agent is told to post with the parameters that the tools of a coding CLI have', () => {
  const channel = { channelId: 'c', messageId: 'm', channelName: 'main' }
  const thread = { ...channel, parentMessageId: 'p' }
  const runs: [tool: string, run: RunTaskOptions][] = [
    ['post_to_channel', { source: 'channel_mention', channelContext: channel }],
    ['reply_in_channel_thread', { source: 'channel_mention', channelContext: thread }],
    ['post_to_channel', { source: 'channel_deliberation', channelContext: channel }],
  ]
  for (const [tool, run] of runs) {
    const text = buildChatReplyDirective(run, {} as never)
    const [, call] = new RegExp(`Call.* \`${tool}\` .*\n  \\{ (.*) \\}`).exec(text) ?? []
    const names = Array.from(call?.matchAll(/(\w+): "/g) ?? [], ([, name]) => name)
    assert.deepEqual(names, CUA_TOOLS[tool]?.required)
  }
})
