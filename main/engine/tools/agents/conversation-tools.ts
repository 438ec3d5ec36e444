/** What was said in Tarvio's own channels, and between the user and an agent. */
import type { Channel, ChannelMessage } from '../../../../window-bridge/channels.ts'
import { isNumber, isText } from '../../../../window-bridge/shapes.ts'
import type { ChannelStore } from '../../../channels/index.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import { nameOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'

/**
 * Lets the model read back conversations, either of a channel or of the user with one agent. Both
 * tools choose the newest messages up to a limit, put them oldest first, write each as a line with
 * time and author, and pass the lines to joinNewest, which drops the oldest if the text grows too
 * long. That function relies on this order and on at least one line, so both tools answer an empty
 * history themselves beforehand.
 */
const MAX_MESSAGES = 50
const MAX_CHANNEL_NAMES = 20
const MAX_MESSAGE_LENGTH = 1_000
/** Of a few messages, which are then shown in full. */
const TEXT_SHOWN = 8_000
/** Longer answers of a tool are cut at their end, where the newest messages stand. */
const MAX_LENGTH = 9_000
/**
 * The undefined stands for messages that carry no source at all, which count as chat too.
 */
const USER_CHAT = [undefined, 'agent_message', 'direct']

type Channels = Pick<ChannelStore, 'getChannel' | 'listChannels' | 'listMessages'>

export function createConversationTools(kit: AgentToolKit, channelStore: Channels) {
  const { agentManager, getActiveOrgId } = kit.services
  return {
    read_channel_messages: kit.tool((args) => {
      const own = channelStore.listChannels(getActiveOrgId())
      const channel = findChannel(nameOf(args['channel_id']).trim(), nameOf(args['channel_name']), own, channelStore)
      if (!channel) {
        const names = own.slice(0, MAX_CHANNEL_NAMES).map(({ name }) => name)
        const error = 'Channel not found. Provide a valid channel_name or channel_id. Channels in this org:'
        return { error: `${error} ${names.join(', ') || '(none)'}` }
      }
      const limit = readLimit(args['limit'], 25)
      // The limit has to count from the newest message, and the reversal then restores reading
      // order, with the newest last as joinNewest expects.
      const messages = channelStore.listMessages(channel.id, { limit, newestFirst: true }).reverse()
      if (messages.length === 0) {
        return { channel: channel.name, count: 0, messages: '(no messages yet in this channel)' }
      }
      // An author whose agent can no longer be found is shown by id.
      const authorOf = ({ authorKind, authorId }: ChannelMessage) =>
        authorKind === 'user' ? 'User' : (agentManager.getAgentConfig(authorId)?.name ?? authorId)
      const lines = messages.map((message) => {
        const reply = message.parentMessageId ? ' (thread reply)' : ''
        return `[${new Date(message.createdAt).toISOString()}] ${authorOf(message)}${reply}: ${message.body}`
      })
      return { channel: channel.name, count: messages.length, messages: joinNewest(lines) }
    }),

    read_dm_history: kit.tool(async (args) => {
      const { id, name: agent } = kit.requireAgent(
        args,
        'Agent not found. Provide a valid agent_name or agent_id (find one via list_agents).',
      )
      const transcript = await agentManager.data.getTranscript(id)
      // Filtering comes before the cut, so the limit counts only messages that will be shown.
      // readLimit gives at least 1, which matters here: slice(-0) would return the whole
      // transcript.
      const said = transcript
        .filter(
          ({ role, displayMode, source, content }) =>
            (role === 'user' || role === 'assistant') &&
            displayMode !== 'background_marker' &&
            displayMode !== 'hidden' &&
            USER_CHAT.includes(source as string | undefined) &&
            isText(content) &&
            content.trim() !== '',
        )
        .slice(-readLimit(args['limit'], 20))
      // Few messages share the 8,000 characters, many get 1,000 each: with 2 messages each may
      // have 4,000, with 20 the share would be 400 and the minimum applies. With none the division
      // gives Infinity, which no message is measured against.
      const longest = Math.max(MAX_MESSAGE_LENGTH, TEXT_SHOWN / said.length)
      const lines = said.map(({ role, content = '', timestamp }) => {
        const text = content.length > longest ? `${cutText(content, longest)}…` : content
        return `[${timestamp}] ${role === 'user' ? 'User' : agent}: ${text}`
      })
      if (lines.length === 0) return { agent, count: 0, messages: '(no direct chat history with this agent yet)' }
      return { agent, count: lines.length, messages: joinNewest(lines) }
    }),
  } satisfies ToolExecutors
}

/** As many as there is room for, and at least a part of the last one. */
function joinNewest(lines: string[]): string {
  let length = 0
  // Walks from the newest line back and stops at the first that no longer fits, or gives -1 if all
  // fit. Lengths are taken as JSON, where quotes and line breaks grow by their escapes. Three
  // plain lines of 4,000 characters add up to 4,002, 8,004 and 12,006, so only the oldest is left
  // out.
  const lastLeftOut = lines.findLastIndex((line) => {
    length += JSON.stringify(line).length
    return length > MAX_LENGTH
  })
  const isLastTooLong = lastLeftOut === lines.length - 1
  // When even the newest line is too long, it is cut instead of dropped. The cut counts plain
  // characters, so at 4,500 a text full of line breaks may still double when escaped.
  const newest = isLastTooLong ? [markCut(lines.at(-1)!, MAX_LENGTH / 2)] : lines.slice(lastLeftOut + 1)
  const leftOut = lines.length - newest.length
  return [...(leftOut > 0 ? [`[${leftOut} older ones left out: too long]`] : []), ...newest].join('\n')
}

/** Names are looked up in the organisation on screen first, then also in the others. */
function findChannel(id: string, givenName: string, own: Channel[], channelStore: Channels): Channel | null {
  // A given id settles the matter: if it fits no channel, the name is not tried.
  if (id) return channelStore.getChannel(id)
  const wanted = givenName.trim().replace(/^#/, '').trim().toLowerCase()
  if (!wanted) return null
  const isExact = ({ name }: Channel) => name.toLowerCase() === wanted
  // A loose match at home comes before an exact one elsewhere, so "team-news" finds "Team News" in
  // the organisation on screen even if another has a "team-news". Other organisations are searched
  // by exact name only.
  return (
    own.find(isExact) ??
    own.find(({ name }) => withoutSeparators(name.toLowerCase()) === withoutSeparators(wanted)) ??
    channelStore.listChannels().find(isExact) ??
    null
  )
}

const withoutSeparators = (name: string) => name.replace(/[\s_-]+/g, '')

function readLimit(value: unknown, usual: number): number {
  // Zero and NaN count as not given and yield the usual number. Others are rounded down and kept
  // within 1 and 50: 0.5 and -3 become 1, and 200 becomes 50.
  const limit = isNumber(value) && value ? Math.floor(value) : usual
  return Math.min(Math.max(limit, 1), MAX_MESSAGES)
}
