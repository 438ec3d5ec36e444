/** A model that works as agents do: it delivers, reviews, posts, delegates and plans, then says that it is done. */
import { type Answer, type ChatStep, chat } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import type { Random } from './random.ts'

type Content = string | { text?: string }[]
type Request = {
  stream?: boolean
  messages: { role: string; content?: Content | null }[]
  tools?: { function: { name: string } }[]
}

type Options = {
  random: Random
  inputTokens: number
  nextTool: () => Exclude<ChatStep, string>
  nextAnswer: () => string
  /** What a run is about, when it begins. */
  hearTask: (task: string) => void
  hearToolResult: (result: string) => void
}

const SCHEDULES = ['* * * * *', '0 3 * * *', '30 6 * * 1']
const CHANCE_OF_TOOL = { first: 0.8, next: 0.3 }

/** Every agent may deliver, and nobody else. */
export function isAskedByAgent(body: unknown): boolean {
  return ((body as Request).tools ?? []).some((tool) => tool.function.name === 'publish_delivery')
}

export function agentModel({ random, inputTokens, ...options }: Options): Answer {
  const usage = { prompt_tokens: inputTokens, completion_tokens: 5 }
  return strict((call, response) => {
    const { messages } = call.body as Request
    for (const { role, content } of messages) if (role === 'tool') options.hearToolResult(textOf(content))
    const last = messages.at(-1)!
    const isBeginning = last.role === 'user'
    const task = textOf(last.content)
    if (isBeginning) options.hearTask(task)
    // Before it may stand what the agent remembers of earlier ones.
    const deliveryId = isBeginning && /.*Delivery ID: ([\w-]+)/s.exec(task)?.[1]
    const hasMoreToDo = random.chance(isBeginning ? CHANCE_OF_TOOL.first : CHANCE_OF_TOOL.next)
    const step = deliveryId ? review(random, deliveryId) : hasMoreToDo ? options.nextTool() : options.nextAnswer()
    return chat([step], { usage, pause: random.below(30) })(call, response)
  })
}

/** What an agent may do for a team whose channel and names are known. */
export function pickAgentTool(
  random: Random,
  { channelId, names, text }: { channelId: string; names: string[]; text: string },
): Exclude<ChatStep, string> {
  const tools = [
    { name: 'publish_delivery', args: { title: `Report on ${text}`, summary: `All ${text} are in bloom.` } },
    { name: 'post_to_channel', args: { channelId, body: `The ${text} are in bloom` } },
    { name: 'manage_cron', args: { action: 'create', schedule: random.pick(SCHEDULES) } },
    { name: 'delegate_task', args: { agentName: random.pick(names), task: `Water ${text}` } },
    { name: 'execute_code', args: { code: 'for (;;);', timeout: 2_000 } },
  ]
  return random.pick(tools)
}

function review(random: Random, deliveryId: string) {
  const decision = random.pick(['approve', 'approve', 'pass_through', 'reject'])
  return { name: 'review_delivery', args: { deliveryId, decision, feedback: 'Say how many there are.' } }
}

function textOf(content: Content | null | undefined): string {
  return typeof content === 'string' ? content : (content ?? []).map(({ text = '' }) => text).join('\n')
}
