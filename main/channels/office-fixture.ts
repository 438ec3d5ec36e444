/** A channel with the user and stand-in agents, on the real stores, under the clock of the test. */
import type { ChannelMessage } from '../../window-bridge/channels.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { reportRules } from '../agents/report-rules.ts'
import type { CompletionRequest } from '../providers/completions/completion-request.ts'
import { createAgentsInChannels } from '../services/agents-in-channels.ts'
import { AgentActiveTaskStore } from './active-task-store.ts'
import { createChannelDatabase } from './channel-database.ts'
import { ChannelStore } from './channel-store.ts'
import { DeliberationStore } from './deliberation-store.ts'
import { AgentEventBuses } from './events/agent-event-buses.ts'
import { ChannelFileBridge } from './files/channel-file-bridge.ts'
import { ChannelFileStore } from './files/channel-file-store.ts'
import type { ChannelContext, ChannelObserver } from './observer/channel-observer.ts'

/**
 * openOffice takes out the fields it has defaults for; the others stay together in its rest
 * parameter and are spread over the config of each agent.
 */
type Office = {
  /** Their ids are their names in lower case. */
  names: string[]
  /** What the model says about a message, when the agent asks. */
  judge?: (agentId: string, prompt: string, request: CompletionRequest) => string | Promise<string>
  /** What an agent does when a deliberation asks it. */
  execute?: (agentId: string, task: string) => Promise<unknown>
  /**
   * Without it the agents get 'openai_inprocess', and without a model 'gpt-4o'. Leave a field out
   * rather than pass undefined, which would overwrite the default in the spread.
   */
  adapterType?: string
  model?: string
  /** The models for small tasks; the first is the default. */
  servedModels?: string[]
  /** Its output is the model's answer. */
  spawnCliWithInput?: (command: string, args: string[], input: string) => Promise<string>
}

/**
 * Answers for judge, in the strict JSON that the system prompt of the classifier demands.
 */
export const RESPOND = '{"decision":"respond","reason":"it is for me"}'
export const IGNORE = '{"decision":"ignore","reason":"not for me"}'

/**
 * Builds the stores first, then the services on top of them, then one started observer for each
 * agent, and last the channel with all agents as members. What the services would do to the
 * outside is written into arrays that the test gets back and can read at any time, since they are
 * filled in place.
 */
export function openOffice({
  names,
  judge = () => IGNORE,
  execute = async () => {},
  servedModels = [],
  ...office
}: Office) {
  // Looks Date up at each call, so mocked time counts even when it is switched on or moved after
  // the office was opened.
  const now = () => Date.now()
  const lines: string[] = []
  const log = (line: string) => void lines.push(line)
  const pushes: { channel: string; payload: unknown }[] = []
  const broadcastToWindows = ((channel: string, payload: unknown) =>
    void pushes.push({ channel, payload })) as PushToPages
  // "Anna Lee" gets the id "anna-lee". Names that differ only in case would share an id, and with
  // it an entry in the maps below.
  const agents = names.map((name) => ({ id: name.toLowerCase().replaceAll(' ', '-'), name, status: 'idle' }))
  // Declared before the store, whose callback reads it, and filled only after the services exist.
  const observers = new Map<string, ChannelObserver>()
  /** What each agent is at work for. */
  const active = new Map<string, object>()
  // A wake is written down and goes no further: no runtime starts, so a test sees whom an observer
  // wanted to wake and with what text.
  const wakes: { agentId: string; text: string; channelContext: ChannelContext }[] = []
  const prompts: { agentId: string; prompt: string }[] = []

  // The stores share this one database in memory, so they see each other's rows, and each office
  // starts empty.
  const file = createChannelDatabase({ locate: () => ':memory:', log })
  const channelStore = new ChannelStore({
    file,
    // The lookup happens at the time of the change; for an id without an observer nothing is
    // called.
    onMembershipChanged: (agentId, channelId, change) => observers.get(agentId)?.onMembershipChanged(channelId, change),
    onChannelCreated: () => {},
    onChannelUpdated: () => {},
    onChannelDeleted: () => {},
    getPublicRules: (_agentId, userTexts) => reportRules(undefined, ...userTexts),
    now,
  })
  const deliberationStore = new DeliberationStore({ file, now })
  const agentActiveTaskStore = new AgentActiveTaskStore({ file, now })
  const agentEventBuses = new AgentEventBuses({ locateFile: () => ':memory:', now, log })
  const services = createAgentsInChannels({
    getActiveOrgId: () => null,
    channelStore,
    deliberationStore,
    agentActiveTaskStore,
    agentEventBuses,
    channelFileBridge: new ChannelFileBridge({
      channelStore,
      channelFileStore: new ChannelFileStore({ file, now }),
      channelFileWatcher: { recordSelfWrite: () => {} },
      channelFolders: { locateFolder: () => '/nowhere' },
      broadcastToWindows,
      now,
    }),
    agentManager: {
      listAgents: () => agents,
      async executeAgent(agentId: string, task: string, run: object) {
        // Set before the work starts, so that getActiveRun finds the run while execute is still
        // busy. There is one entry per agent: a second run at the same time would replace the
        // first.
        active.set(agentId, run)
        await execute(agentId, task)
        active.delete(agentId)
      },
      agents: { get: (agentId: string) => ({ queue: { getActiveRun: () => active.get(agentId) } }) },
      scheduleTaskCheckin: () => {},
      cancelTaskCheckin: () => {},
    } as never,
    // Gives the short entry with id, name and status. Role, adapter type and model are only in
    // configs, which the observers get.
    getAgentConfig: (agentId) => agents.find(({ id }) => id === agentId),
    localCliRunner: {
      // A test that reaches a CLI without having provided one gets a rejected promise, and no
      // process is started.
      buildLocalCliEnv: () => ({}),
      spawnCliWithInput: office.spawnCliWithInput ?? (() => Promise.reject(new Error('no CLI here'))),
    },
    cliOutputParsers: {
      parseClaudeStreamJson: readCliOutput,
      parseCodexJsonl: readCliOutput,
      parseGeminiJsonl: readCliOutput,
    },
    models: {
      providerManager: {
        // The empty object only says that the model is served; the answers come from
        // resilientCompletion below.
        getClient: (model: string) => (servedModels.includes(model) ? {} : null),
        getDefaultModel: () => servedModels[0],
      },
      creditTracker: { record: () => {} },
      completionTransport: {
        // Stands in for the model: notes the last message of the request as the prompt, then has
        // judge answer it. The note comes first, so a prompt is listed even if judge throws or has
        // not finished yet.
        async resilientCompletion(request: CompletionRequest) {
          // Requests must carry an agentId here, since judge and prompts tell the agents apart by
          // it.
          const agentId = request.agentId!
          const prompt = String(request.messages.at(-1)?.content)
          prompts.push({ agentId, prompt })
          const content = await judge(agentId, prompt, request)
          return { response: { choices: [{ message: { content } }] } }
        },
      },
    } as never,
    environment: {},
    broadcastToWindows,
    now,
    log,
  })
  const configs = agents.map(({ id, name }) => {
    // The spread comes last, so that an adapterType or model of the test wins over the defaults.
    return { id, name, role: 'colleague', adapterType: 'openai_inprocess', model: 'gpt-4o', ...office }
  })
  for (const config of configs) {
    const observer = services.createChannelObserver({
      config,
      wakeAgent: (agentId, text, { channelContext }) => void wakes.push({ agentId, text, channelContext }),
      agentRunningLookup: () => [],
      eventBus: agentEventBuses.getAgentEventBus(),
      log,
    })
    // The observers are started and registered before the channel is created below; a membership
    // change reported earlier would find no entry in the map and be lost.
    observer.start()
    observers.set(config.id, observer)
  }
  const channel = channelStore.createChannel({
    name: 'main',
    orgId: 'default-org',
    createdBy: 'user',
    initialMemberAgentIds: agents.map(({ id }) => id),
  })

  return {
    ...services,
    channel,
    channelStore,
    deliberationStore,
    agentActiveTaskStore,
    agentEventBuses,
    agents,
    configs,
    observers,
    lines,
    pushes,
    wakes,
    /** What the model was asked. */
    prompts,
    /** As the request of the pages does it. */
    say(body: string, parentMessageId: string | null = null): ChannelMessage {
      // Goes straight to the store and thus past the checks and limits that post meets. The
      // message has to be stored first, because dispatching works on the stored one with its id.
      // Nothing is awaited: call settle before looking at what the agents made of it.
      const message = channelStore.postMessage({
        channelId: channel.id,
        authorKind: 'user',
        authorId: 'user',
        body,
        parentMessageId,
      })
      services.channelDispatch.dispatchChannelMessage(message)
      return message
    },
    post: (agentId: string, body: string) => services.agentChannelPosting.postFromAgent(agentId, channel.id, body),
  }
}

/**
 * Serves as the parser for all three CLIs: the raw output is taken as the final answer, so a test
 * need not imitate any of their formats.
 */
function readCliOutput(finalAnswer: string) {
  return { model: '', usage: null, finalAnswer, summary: '', result: null }
}

/** Lets everything go on that waits for nothing but its turn. */
export async function settle(): Promise<void> {
  // Each turn lets the waiting promise callbacks run, and fifty allow for long chains of them.
  // Mocked time does not move here: what waits for a mocked setTimeout needs a tick of the clock
  // first.
  for (let turn = 0; turn < 50; turn++) await new Promise(setImmediate)
}
