import type { CliThreads } from '../../cli/daemons/cli-threads.ts'
import type { TarvioEngine } from '../../engine/index.ts'

type Dependencies = {
  engine: Pick<TarvioEngine, 'getHealth' | 'restoreSession'>
  threads: Pick<CliThreads, 'find' | 'save'>
}

/** The main chat knows its tabs while the app runs. Conversations from outside have no page that would reopen theirs. */
export class MainChatThreads {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  resume(tabId: string): void {
    const { engine, threads } = this.#dependencies
    const conversation = threads.find(tabId)
    if (conversation && !this.#findTab(tabId)) engine.restoreSession(tabId, conversation)
  }

  keep(tabId: string): void {
    const tab = this.#findTab(tabId)
    if (tab) this.#dependencies.threads.save(tabId, tab.claudeSessionId)
  }

  #findTab(tabId: string) {
    return this.#dependencies.engine.getHealth().tabs.find((tab) => tab.tabId === tabId)
  }
}
