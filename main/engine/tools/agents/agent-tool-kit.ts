/** What all tools have in common that work with the agents. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentConfig } from '../../../agents/agent-config.ts'
import type { AgentManager } from '../../../agents/manager/agent-manager.ts'
import type { AccountSubscriptions } from '../../../deliveries/subscriptions/account-subscriptions.ts'
import type { createOrganisation } from '../../../organisation/create-organisation.ts'
import type { BuiltinTool, ToolArguments, ToolTurn } from '../../builtin-tool.ts'
import { AgentLookup } from './agent-lookup.ts'

/** How a tool says that it has failed, beside its `error`. */
type Failure = { ok?: false; success?: false }

const NOT_FOUND = 'Agent not found. Provide a valid agent_name or agent_id.'

export type AgentToolServices = ReturnType<typeof createOrganisation> & {
  agentManager: AgentManager
  accountSubscriptions: Pick<AccountSubscriptions, 'waitForAgent'>
  /** The organisation that the user is looking at. */
  getActiveOrgId: () => string | null
}

export class AgentToolKit {
  readonly services: AgentToolServices
  readonly lookup: AgentLookup

  constructor(services: AgentToolServices) {
    this.services = services
    this.lookup = new AgentLookup(services)
  }

  /** The agents of an account take a moment to load. What the work throws is a sentence for the model. */
  tool(work: BuiltinTool['execute'], failure: Failure = {}): BuiltinTool['execute'] {
    return async (args, turn) => {
      await this.services.agentManager.whenLoaded()
      try {
        return await work(args, turn)
      } catch (error) {
        return { ...failure, error: errorMessage(error) }
      }
    }
  }

  requireAgent(args: ToolArguments, notFound = NOT_FOUND, options?: { wholeName: boolean }): AgentConfig {
    const id = this.lookup.resolveAgentId(args, options)
    const config = id === null ? undefined : this.services.agentManager.getAgentConfig(id)
    if (!config) throw new Error(notFound)
    return config
  }
}

/** When the user stops the chat, the agent works on; only nobody waits for it any more. */
export function untilStopped<Value>(work: Promise<Value>, { signal }: ToolTurn): Promise<Value> {
  const { promise: stopped, reject } = Promise.withResolvers<never>()
  const stop = () => reject(new Error('The user has stopped waiting. The agent goes on.'))
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop, { once: true })
  return Promise.race([work, stopped]).finally(() => signal.removeEventListener('abort', stop))
}

/** So that what the agent finds out can go back to where the request came from. */
export function originOf({ externalContext }: ToolTurn) {
  return externalContext ? { externalContext } : {}
}
