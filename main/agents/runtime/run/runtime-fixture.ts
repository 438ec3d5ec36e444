/** An agent in a whole app on a fake desktop, whose model is a scripted server that refuses what real services refuse. */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { FakeDesktopShell } from '../../../../test/fakes/desktop-shell.ts'
import { providerEntry } from '../../../../test/fakes/model-providers.ts'
import { type Answer, chat, startOutside } from '../../../../test/fakes/outside.ts'
import { strict } from '../../../../test/fakes/strict-history.ts'
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import { AccountProfiles } from '../../../app/accounts/account-profiles.ts'
import { createAttempt } from '../../../app/attempt.ts'
import { createApp } from '../../../app/startup.ts'
import type { AgentConfig, AgentStatus } from '../../agent-config.ts'
import { AgentRuntime, type AgentRuntimeServices, type RuntimeAgent } from './agent-runtime.ts'
import type { AgentRuntimeHooks } from './runtime-hooks.ts'
import type { AgentTool } from './tools/agent-tool.ts'
import type { ToolSetting } from './tools/tool-setting.ts'

/**
 * Builds an app in a temporary folder with one agent in it, and sends its model calls to a local
 * server whose answers the test decides. Folder, server and environment variable are set up before
 * the app is created, then come the window, the provider and the runtime. The hooks mostly collect
 * what they are told in arrays, which the test reads afterwards together with requests, pushes and
 * transcript. Everything is taken down when the test ends.
 */
const MODEL_ROUTE = 'POST api.openai.com/v1/chat/completions'

export type ModelRequest = {
  messages: { role: string; content: string; tool_calls?: unknown[] }[]
  tools?: { function: { name: string } }[]
}

/**
 * Hooks and services given here are laid over the defaults one by one, so a test names only those
 * it wants to change.
 */
type Options = {
  config?: Partial<AgentConfig>
  tools?: AgentTool[] | ((setting: ToolSetting) => AgentTool[])
  hooks?: Partial<AgentRuntimeHooks>
  services?: Partial<AgentRuntimeServices>
}

export async function createTestRuntime(t: Pick<TestContext, 'after'>, options: Options = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-runtime-'))
  writeFileSync(join(folder, 'models'), '') // no search by meaning: its thread would go on until all tests have ended
  const outside = await startOutside()
  // Kept so that the end of the test can put it back.
  const earlierBase = process.env.TARVIO_OUTSIDE_BASE
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)

  const shell = new FakeDesktopShell()
  shell.app.userDataFolder = folder
  const accounts = new AccountProfiles({
    shellUserDataFolder: () => folder,
    homeFolder: folder,
    environment: {},
    log,
  })
  const frame = {
    shell,
    accounts,
    log: (_tag: string, line: string) => log(line),
    logMain: log,
    attempt: createAttempt(log),
    spacesDebug: false,
  }
  const { services } = createApp(frame, 'headless')
  // The window is opened by hand so that there is one to record what is pushed to the pages.
  // `pushed` and `activities` read from it.
  const window = shell.windows.open({ place: () => ({ x: 0, y: 0, width: 1, height: 1 }) } as never)
  // The base URL ends in the host and path that `MODEL_ROUTE` begins with. With
  // `/chat/completions` added, calls through this provider arrive at that route.
  services.providerManager.addProvider(
    providerEntry({ id: 'user-openai', baseURL: `${outside.base}/api.openai.com/v1`, models: ['gpt-5.4'] }),
  )

  const agentDir = join(folder, 'agents', 'ann')
  mkdirSync(agentDir, { recursive: true })
  // All runtimes made by `createRuntime` share this one object, unless they are given another. Its
  // counts therefore outlast a simulated restart, and a test can change it between runs.
  const config = createTestConfig(options.config)
  const statuses: [status: AgentStatus, detail?: string][] = []
  const wakes: unknown[][] = []
  const requestedRuns: string[] = []
  const inbox: string[] = []
  const { tools = [] } = options
  // `other` is laid over the whole agent. Hooks passed in it replace the full set, unlike those in
  // `options.hooks`.
  const createRuntime = (other: Partial<RuntimeAgent> = {}) =>
    new AgentRuntime(
      {
        config,
        agentDir,
        hooks: {
          onStatusChange: (...change) => void statuses.push(change),
          wakeAgent: (...wake) => void wakes.push(wake),
          requestRun: (text) => void requestedRuns.push(text),
          hasRunToCome: () => false,
          getAgentDir: () => undefined,
          isAtRest: () => true,
          getExternalContextOf: () => null,
          listAllAgents: () => [],
          getDepartmentAgents: () => [],
          getTeamRoster: () => null,
          onDeliveryPublished() {},
          getSection: () => null,
          tellUser: (content) => void inbox.push(content),
          beginWait: () => () => {},
          // The one default hook that changes the config, so that a new goal can be seen there.
          setGoal(goal) {
            config.goal = goal
          },
          onTriggersChanged() {},
          ...options.hooks,
        },
        ...other,
      },
      {
        ...services.agentRuntimeServices,
        agentTools: {
          refreshCustomTools: async () => {},
          // A fixed list is returned for every request, whichever kind of tools is asked for. Only
          // a function can tell settings apart.
          buildTools: (setting) => (typeof tools === 'function' ? tools(setting) : tools),
        },
        ...options.services,
      },
    )
  const runtime = createRuntime()

  // Only the first runtime is closed here. A test that makes more of them closes those itself. The
  // runtime goes before the server and the stores it works with, and the folder goes last.
  t.after(async () => {
    await runtime.close()
    outside.stop()
    services.organisationMemories.close()
    services.agentEventBuses.closeAgentEventBus()
    process.env.TARVIO_OUTSIDE_BASE = earlierBase
    // Assigning `undefined` to an environment variable stores the word `undefined`, so a variable
    // that was not set before has to be deleted.
    if (earlierBase === undefined) delete process.env.TARVIO_OUTSIDE_BASE
    rmSync(folder, { recursive: true, force: true })
  })

  return {
    runtime,
    /** As after a restart of the app, when only the files are left; or another agent. */
    createRuntime,
    services,
    accounts,
    shell,
    outside,
    config,
    agentDir,
    statuses,
    wakes,
    requestedRuns,
    /** What the user was told. */
    inbox,
    logged,
    /** In the runs; the last answer repeats. Whoever asks about a run, such as for its brief, hears nothing. */
    modelAnswers: (...answers: Answer[]) =>
      outside.on(
        MODEL_ROUTE,
        strict((call, response) => {
          // Runs ask for a stream, and this flag is what tells their requests from others on the
          // same route. The others get an empty answer and take none from the list.
          const isOfRun = (call.body as { stream?: boolean }).stream
          // An answer is taken off only while another is left behind it. Given `Ready.` and a
          // refusal, the first request gets `Ready.` and all later ones the refusal.
          const answer = isOfRun ? (answers.length > 1 ? answers.shift()! : answers[0]!) : chat([''])
          return answer(call, response)
        }),
      ),
    /** Those of the runs. */
    requests: () =>
      outside.calls.flatMap(({ route, body }) =>
        route === MODEL_ROUTE && (body as { stream?: boolean }).stream ? [body as ModelRequest] : [],
      ),
    // Gives only the first argument of each push, in the order of sending.
    pushed: <Push>(channel: string) =>
      window.pushed.flatMap((push) => (push.channel === channel ? [push.args[0] as Push] : [])),
    activities: () =>
      window.pushed.flatMap(({ channel, args }) =>
        channel === 'tarvio:agent-activity' ? [args[0] as AgentActivityEvent] : [],
      ),
    // Reads the file anew at each call, and throws if nothing has been written to it yet.
    transcript: () =>
      readFileSync(join(agentDir, 'transcript.jsonl'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line) as Record<string, unknown>),
  }
}

/**
 * Makes a new object each time, so tests do not share counts. `changes` replaces whole fields: a
 * `budget` given there must be complete, because it is not merged with this one. The reset date is
 * today in UTC, so the counts start out as belonging to the current day.
 */
export function createTestConfig(changes: Partial<AgentConfig> = {}): AgentConfig {
  return {
    id: 'ann',
    name: 'Ann',
    role: 'Looks after the garden',
    model: 'gpt-5.4',
    triggers: [],
    tools: { allow: [], deny: [], requireApproval: [] },
    budget: {
      perTurnTokens: 3_000,
      perSessionTokens: 100_000,
      perDayTokens: 200_000,
      tokensUsedToday: 0,
      tokensUsedSession: 0,
      lastResetDate: new Date().toISOString().slice(0, 10),
    },
    status: 'idle',
    createdAt: 1,
    failCount: 0,
    category: 'General',
    color: '#9c9a92',
    sectionId: 'general',
    departmentId: 'general',
    divisionId: 'general',
    orgId: 'default-org',
    spawnedBy: 'user',
    browserContextId: 'tarvio-agent-ann',
    isManager: false,
    permissions: {
      canSpawnAgents: false,
      canDeleteAgents: false,
      canAccessBrowser: false,
      canAccessFilesystem: false,
      approvalRequired: false,
    },
    ...changes,
  }
}

/** A tool that answers its name, or does what is given. */
export function createTestTool(name: string, execute?: AgentTool['execute']): AgentTool {
  // `what` is not listed as required, so a scripted call may pass empty arguments. The default
  // result for `look` is the text `look done`.
  return {
    name,
    description: `Does ${name}`,
    parameters: { type: 'object', properties: { what: { type: 'string' } } },
    execute: execute ?? (async () => ({ content: [{ type: 'text', text: `${name} done` }] })),
  }
}
