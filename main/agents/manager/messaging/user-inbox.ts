/** What the agents want the user to see. The newest that are unread are kept for later windows, also after a restart. */
import { join } from 'node:path'
import type { AppWindow } from '../../../../desktop/desktop-shell.ts'
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isText, isTime, oneOf, recordOf } from '../../../../window-bridge/shapes.ts'
import { pushToWindow } from '../../../app/page-pushes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import type { AgentConfig } from '../../agent-config.ts'

const USUAL_COLOR = '#9c9a92'
/** As many as a page lists. */
const MAX_KEPT = 20

type InboxItem = Extract<AgentActivityEvent, { type: 'inbox' }>

const isInboxItem = recordOf<InboxItem>({
  agentId: isText,
  agentName: isText,
  color: isText,
  timestamp: isTime,
  type: oneOf('inbox'),
  content: isText,
})

type Dependencies = {
  /** Of the account. */
  locateAgentsFolder: () => string
  /** Until when the user has read the chat with each agent. */
  getReadTimes: () => Record<string, number>
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class UserInbox {
  readonly #dependencies: Dependencies
  /** Read when they are first needed. */
  #items: InboxItem[] | undefined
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
    this.#keep([...this.#listUnread(), item].slice(-MAX_KEPT))
    broadcastToWindows('tarvio:agent-activity', item)
  }

  /** Once for each window, when its page begins to list the agents. Those it has heard of already, it drops. */
  tellWindow(window: AppWindow): void {
    if (this.#toldWindows.has(window)) return
    this.#toldWindows.add(window)
    for (const item of this.#listUnread()) pushToWindow(window, 'tarvio:agent-activity', item)
  }

  /** The agent is deleted. */
  forget(agentId: string): void {
    const items = this.#read()
    const others = items.filter((item) => item.agentId !== agentId)
    if (others.length < items.length) this.#keep(others)
  }

  /** When the account is left. */
  clear(): void {
    this.#items = undefined
    this.#toldWindows = new WeakSet()
  }

  #listUnread(): InboxItem[] {
    const readAt = this.#dependencies.getReadTimes()
    return this.#read().filter(({ agentId, timestamp }) => timestamp > (readAt[agentId] ?? 0))
  }

  #read(): InboxItem[] {
    if (!this.#items) {
      const file = readJsonFile(this.#path)
      this.#items = file.ok && Array.isArray(file.value) ? file.value.filter(isInboxItem) : []
    }
    return this.#items
  }

  #keep(items: InboxItem[]) {
    this.#items = items
    try {
      writeFileAtomically(this.#path, JSON.stringify(items))
    } catch (error) {
      this.#dependencies.log(`messages to the user not written: ${errorMessage(error)}`)
    }
  }

  get #path() {
    return join(this.#dependencies.locateAgentsFolder(), 'user-inbox.json')
  }
}
