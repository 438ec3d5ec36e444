import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AutomationTraces } from '../../../computer-use/traces/automation-traces.ts'
import { AgentBrowserSession } from '../browser/agent-browser-session.ts'
import { BrowserTrace } from '../browser/browser-trace.ts'
import { mayBrowse } from '../browser/own-files.ts'
import type { RuntimeAgent } from './agent-runtime.ts'

export type BrowserSessionInfo = {
  active: true
  tabCount: number
  currentTitle: string
  currentUrl: string
  isolated: true
}

type Dependencies = {
  agent: RuntimeAgent
  automationTraces: Pick<AutomationTraces, 'save'>
  now: () => number
  log: (message: string) => void
}

/**
 * An agent's own browser, from the first tool that asks for it until the agent is stopped, and the trace of each run in it. A
 * tool that still goes on after the stop does not open it again.
 */
export class OwnBrowser {
  readonly #dependencies: Dependencies
  readonly trace: BrowserTrace
  #session: AgentBrowserSession | null = null
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.trace = new BrowserTrace(dependencies)
  }

  beginRun(): void {
    this.#isClosed = false
    this.trace.clear()
  }

  getSession(): AgentBrowserSession {
    if (this.#isClosed) throw new Error('The browser was closed.')
    const { agent, log } = this.#dependencies
    const { config, agentDir } = agent
    this.#session ??= new AgentBrowserSession({
      agentId: config.id,
      agentName: config.name,
      agentDir,
      mayBrowse: (url) => mayBrowse(url, agent, log),
    })
    return this.#session
  }

  /** null while no page is open. */
  getBrowserSessionInfo(): BrowserSessionInfo | null {
    const snapshot = this.#session?.getSessionSnapshot()
    if (!snapshot) return null
    const { tabCount, title, url } = snapshot
    return { active: true, tabCount, currentTitle: title, currentUrl: url, isolated: true }
  }

  saveTrace(): void {
    const { agent, log } = this.#dependencies
    try {
      this.trace.saveAgentBrowserTraceIfNeeded(agent.config)
    } catch (error) {
      log(`the trace of a browser was not saved: ${errorMessage(error)}`)
    }
  }

  /** For good, until the next run. */
  async close(): Promise<void> {
    this.#isClosed = true
    await this.#endSession()
  }

  /** For the agent, which may open another one. */
  async closeSession(): Promise<void> {
    this.saveTrace()
    await this.#endSession()
  }

  async #endSession() {
    const session = this.#session
    this.#session = null
    try {
      await session?.end()
    } catch (error) {
      this.#dependencies.log(`the browser of an agent was not closed: ${errorMessage(error)}`)
    }
  }
}
