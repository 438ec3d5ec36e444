/*
 * Links a file that an agent wrote to the channel its run belongs to. The run's source decides
 * which channel that is; without a channel or a path nothing happens. A link that is refused and a
 * call that throws both end as a line in the log.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ChannelFileBridge } from '../../channels/index.ts'
import type { AgentRun } from './run/agent-run.ts'

type Run = Pick<AgentRun, 'context' | 'channelContext' | 'taskCheckin'>
type Dependencies = { channelFileBridge: Pick<ChannelFileBridge, 'autoLinkAgentFile'>; log: (message: string) => void }

/** What an agent writes for a channel is found there, too. Never fails, so nobody needs to wait for it. */
export async function maybeAutoLinkWrittenFile(
  agentId: string,
  run: Run,
  absolutePath: string,
  { channelFileBridge, log }: Dependencies,
): Promise<void> {
  const channelId = findChannel(run)
  if (!channelId || !absolutePath) return
  try {
    const link = await channelFileBridge.autoLinkAgentFile({ agentId, channelId, absolutePath })
    if (!link.ok) log(`[auto-link] failed: ${link.error} (agent ${agentId}, channel ${channelId}, ${absolutePath})`)
  } catch (error) {
    log(`[auto-link] threw: ${errorMessage(error)}`)
  }
}

/**
 * The source decides, not which field is filled: a run from any other source gets no channel even
 * when `channelContext` is set.
 */
function findChannel({ context: { source }, channelContext, taskCheckin }: Run): string | undefined {
  if (source === 'channel_mention' || source === 'channel_deliberation') return channelContext?.channelId
  return source === 'task_checkin' ? taskCheckin?.channelId : undefined
}
