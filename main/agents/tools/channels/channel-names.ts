/*
 * Wraps a set of tools so that a channel can be given by its name as well as by its id. The
 * channelId is looked up at each call, just before the tool runs, and the other params pass
 * unchanged. What matches nothing is handed on as given, so that the tool itself answers for it.
 */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/channels.ts'
import type { ChannelStore } from '../../../channels/index.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutor, AgentToolExecutors } from '../agent-tool-executor.ts'

type Dependencies = { channelStore: Pick<ChannelStore, 'getChannel' | 'listChannelsForAgent'> }

/** For tools that take the id of a channel: users speak of "#general", and so do models then. */
export function takingChannelNames<Tools extends AgentToolExecutors>(
  tools: Tools,
  { channelStore }: Dependencies,
): Tools {
  const findId = (given: string, { parts }: ToolSetting): string => {
    // Ids go first, so a channel that is named like the id of another cannot take its place.
    if (channelStore.getChannel(given)) return given
    const { id, orgId } = parts.agent.config
    // " #Garden " becomes "garden". Trimming comes first, as the pattern finds a "#" only at the
    // very start.
    const wanted = given.trim().replace(/^#/, '').toLowerCase()
    // Only channels of this agent are searched, so the name of a foreign channel stays unresolved.
    // Among equal names the first in the list wins.
    const channels = channelStore.listChannelsForAgent(id, orgId || DEFAULT_ORG_ID)
    return channels.find(({ name }) => name.toLowerCase() === wanted)?.id ?? given
  }
  const entries = Object.entries(tools) as [string, AgentToolExecutor][]
  const withNames = entries.map(([name, execute]): [string, AgentToolExecutor] => [
    name,
    (params, setting) => {
      const { channelId } = params
      return execute(
        typeof channelId === 'string' ? { ...params, channelId: findId(channelId, setting) } : params,
        setting,
      )
    },
  ])
  return Object.fromEntries(withNames) as Tools
}
