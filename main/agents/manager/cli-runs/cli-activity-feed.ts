/** Shows the pages what an agent does while a coding CLI works for it. */
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { ByteLines } from '../../../byte-lines.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { CliActivity, type CliActivityItem } from '../../runtime/clis/cli-activity.ts'
import { iconsForTool } from '../../runtime/run/activity-icons.ts'

/**
 * Passed to cutText for errors alone; thoughts, replies and tool calls go out with their full
 * content.
 */
const SHOWN_OF_ERROR = 200
/** What the CLIs print as errors although nothing is wrong. */
const NOISE = [
  'rmcp::transport',
  'worker quit with fatal',
  'GOOGLE_API_KEY',
  'GEMINI_API_KEY',
  'YOLO mode',
  'Hook regist',
  'hook entries',
  'is overriding the built-in skill',
  'All tool calls will be automatically',
]

type Dependencies = {
  agent: Pick<AgentConfig, 'id' | 'name' | 'color'>
  /** While the agent answers the user in its chat, its thoughts are no news. */
  showsThoughts: () => boolean
  broadcastToWindows: PushToPages
  now: () => number
}

/**
 * Both helpers remember what came before, so a feed belongs to one stream of output: onLog takes
 * the pieces in the order they arrive, and end() comes after the last of them. Output on stdout is
 * read line by line and translated into items, while stderr is passed on as plain text.
 */
export class CliActivityFeed {
  readonly #dependencies: Dependencies
  /**
   * A piece of output can stop in the middle of a line. The unfinished part stays here until a
   * later piece completes it or end() takes it out.
   */
  readonly #lines = new ByteLines()
  readonly #activity = new CliActivity()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  readonly onLog = (stream: 'stdout' | 'stderr', text: string): void => {
    if (stream === 'stdout') {
      // ByteLines works on bytes, hence the Buffer. One piece may complete no line, or several,
      // and a line may give any number of items, which flatMap puts into one list in their order.
      const lines = this.#lines.add(Buffer.from(text))
      for (const item of lines.flatMap((line) => this.#activity.translate(line))) this.#show(item)
      return
    }
    const error = text.trim()
    // The piece is judged as a whole, not line by line: a single phrase of NOISE anywhere in it,
    // in the same upper and lower case, keeps all of it from the pages. Blank output is dropped as
    // well.
    if (error && !NOISE.some((noise) => error.includes(noise))) {
      this.#send({ type: 'error', content: cutText(error, SHOWN_OF_ERROR) })
    }
  }

  end(): void {
    // The last line may have come without a line break, so it is translated first. Only then is
    // the activity ended, as that line can still add to what it holds.
    for (const item of [...this.#activity.translate(this.#lines.takeRest()), ...this.#activity.end()]) this.#show(item)
  }

  #show(item: CliActivityItem) {
    const { kind, content } = item
    // Asked anew for each thought, so the answer may change while the CLI runs. Other kinds are
    // shown either way.
    if (kind === 'thought' && !this.#dependencies.showsThoughts()) return
    // Beyond this line the item is a tool call, the one kind whose toolName is read here and
    // turned into icons.
    if (kind !== 'tool_call') return this.#send({ type: kind, content })
    const { toolName } = item
    this.#send({ type: kind, content, toolName, activityIcons: iconsForTool(toolName) })
  }

  #send(activity: object) {
    // The agent's name and colour are read for each event, not once in the constructor, so a
    // change to the same config object shows from the next event on.
    const { agent, broadcastToWindows, now } = this.#dependencies
    const { id: agentId, name: agentName, color } = agent
    broadcastToWindows('tarvio:agent-activity', {
      ...{ agentId, agentName, color, timestamp: now() },
      ...activity,
    } as AgentActivityEvent)
  }
}
