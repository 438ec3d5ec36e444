/** What the agents want the user to see. The newest are kept for windows that are opened later. */
import type { AppWindow } from '../../../../desktop/desktop-shell.ts'
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { pushToWindow } from '../../../app/page-pushes.ts'
import type { AgentConfig } from '../../agent-config.ts'

const USUAL_COLOR = '#9c9a92'
/** As many as a page lists. */
const MAX_KEPT = 20

type InboxItem = Extract<AgentActivityEvent, { type: 'inbox' }>

type Dependencies = { broadcastToWindows: PushToPages; now: () => number }

export class UserInbox {
  readonly #dependencies: Dependencies
  #items: InboxItem[] = []
  #lastAddedAt = 0
  #toldWindows = new WeakSet<AppWindow>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The pages know an item again by its agent and its time, so no two have the same. */
  add({ id, name, color }: Pick<AgentConfig, 'id' | 'name' | 'color'>, content: string): void {
    const { broadcastToWindows, now } = this.#dependencies
    this.#lastAddedAt = Math.max(now(), this.#lastAddedAt + 1)
    const item: InboxItem = {
      agentId: id,
      agentName: name,
      color: color || USUAL_COLOR,
      timestamp: this.#lastAddedAt,
      type: 'inbox',
      content,
    }
    this.#items = [...this.#items, item].slice(-MAX_KEPT)
    broadcastToWindows('tarvio:agent-activity', item)
  }

  /** Once for each window, when its page begins to list the agents. Those it has heard of already, it drops. */
  tellWindow(window: AppWindow): void {
    if (this.#toldWindows.has(window)) return
    this.#toldWindows.add(window)
    for (const item of this.#items) pushToWindow(window, 'tarvio:agent-activity', item)
  }

  /** When the account is left. */
  clear(): void {
    this.#items = []
    this.#toldWindows = new WeakSet()
  }
}
