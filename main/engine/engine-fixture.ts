/** A main chat for tests, whose model is the scripted server of `test/fakes`. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { createCreditTracker, createProviderManager, providerEntry } from '../../test/fakes/model-providers.ts'
import { startOutside } from '../../test/fakes/outside.ts'
import type { EventOfType, NormalizedEvent, NormalizedEventType } from '../../window-bridge/chat.ts'
import { MemorySync } from '../memory/index.ts'
import { MediaInToolOutput } from '../model-text/media-in-tool-output.ts'
import { CompletionTransport } from '../providers/completions/completion-transport.ts'
import type { BuiltinTool } from './builtin-tool.ts'
import { ChatMemory } from './chat-memory.ts'
import type { ChatPersistence, SavedChatSession } from './chat-persistence.ts'
import { SystemPrompt } from './prompt/system-prompt.ts'
import { type EndedTurn, TarvioEngine } from './tarvio-engine.ts'
import { ToolTable } from './tool-table.ts'

/** The model's route on the scripted server. */
export const MODEL = 'POST model/chat/completions'
/** One red pixel. */
export const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=='

/**
 * The first of `models` is also what the tool table takes as the default model, so their order
 * matters.
 */
type Options = { tools?: BuiltinTool[]; models?: string[] }

/**
 * Builds the real engine, memory and transport around a new folder and a scripted server. Every
 * call has its own of both, so tests do not see each other's files or requests. Of the test
 * context only `after` is needed, to which the cleaning up is handed.
 */
export async function createTestEngine(
  t: Pick<TestContext, 'after'>,
  { tools = [], models = ['gpt-5.4', 'gpt-3.5'] }: Options = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-engine-'))
  const outside = await startOutside()
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)
  const providerManager = createProviderManager(folder, { log })
  // The path `/model` at the end of the base is what the route in `MODEL` begins with, so the two
  // have to change together.
  providerManager.addProvider(providerEntry({ id: 'user-openai', baseURL: `${outside.base}/model`, models }))
  const completionTransport = new CompletionTransport({
    providerManager,
    creditTracker: createCreditTracker(folder, { log }),
    ollamaDaemon: { ensureOllamaDaemon: async () => false },
    log,
  })
  const memory = new ChatMemory({
    accounts: { getAccountTarvioPath: (...segments) => join(folder, ...segments) },
    memorySync: new MemorySync({ now: Date.now, log }),
    now: Date.now,
    log,
  })
  const events: [tabId: string, event: NormalizedEvent][] = []
  const endedTurns: EndedTurn[] = []
  // Made outside `createEngine`, like the memory and the two lists above, so that a second engine
  // finds what the first has saved and its events join the same list.
  const files = new SessionsInMemory()

  const createEngine = () => {
    const engine = new TarvioEngine({
      providerManager,
      completionTransport,
      tools: new ToolTable({ builtinTools: tools, getConnectorTools: () => [], getDefaultModel: () => models[0] }),
      systemPrompt: new SystemPrompt({
        now: Date.now,
        getOrganisations: () => ({ orgs: [], divisions: [], agents: [] }),
        getActiveOrgId: () => null,
        listSkills: () => [],
        getAgentsFolder: () => join(folder, 'agents'),
        getOrbsFolder: () => join(folder, 'orbs'),
      }),
      memory,
      media: new MediaInToolOutput({ homeFolder: folder, accountFolder: () => folder }),
      pushToOverlay: (channel, ...args) => {
        // Events are the only channel that is kept. Whatever else the engine pushes is dropped
        // without a trace.
        if (channel === 'tarvio:event') events.push(args as [string, NormalizedEvent])
      },
      afterTurn: (turn) => void endedTurns.push(turn),
      now: Date.now,
      log,
      // Errors go to the same list as ordinary lines, so a test finds both in `logged`, in the
      // order in which they came.
      logError: (label, error) => log(`${label}: ${error}`),
    })
    engine.setPersistence(files)
    return engine
  }
  // The order counts: the server stops first, then one turn of the event loop lets pending work
  // reach the memory, which is closed before its folder is removed.
  t.after(async () => {
    outside.stop()
    await nextTurn() // the note of the last answer
    memory.close()
    rmSync(folder, { recursive: true })
  })

  // The arrays are live: they go on filling after the return, and the functions below read them
  // when called. `lastMessages` throws when no request was made yet.
  return {
    engine: createEngine(),
    /** As after a restart of the app: only the files are left. */
    createEngine,
    outside,
    providerManager,
    memory,
    files,
    endedTurns,
    logged,
    folder,
    /** What the tab was told, in order. */
    eventsOf: (tabId: string) => events.flatMap(([tab, event]) => (tab === tabId ? [event] : [])),
    eventsOfType: <Type extends NormalizedEventType>(type: Type) =>
      events.flatMap(([, event]) => (event.type === type ? [event as EventOfType<Type>] : [])),
    /** The messages of the latest request, without the instructions. */
    lastMessages: () => (outside.calls.at(-1)!.body as { messages: { role: string }[] }).messages.slice(1),
  }
}

/** Keeps each conversation as its file would: as text. */
class SessionsInMemory implements ChatPersistence {
  /**
   * Being text, a session that is loaded is a new object, which shares nothing with the one that
   * was saved. Fields that are undefined are lost on the way, as they would be in a file.
   */
  readonly texts = new Map<string, string>()
  /** What saving throws, if anything. */
  failure: Error | undefined

  /**
   * Throws before anything is set, so the text of an earlier save survives a failure.
   */
  saveSession(session: SavedChatSession) {
    if (this.failure) throw this.failure
    this.texts.set(session.sessionId, JSON.stringify(session))
  }

  holdsSession(sessionId: string) {
    return this.texts.has(sessionId)
  }

  /**
   * An unknown id is parsed from the text `null` and so answers null.
   */
  loadSessionRecord(sessionId: string): SavedChatSession | null {
    return JSON.parse(this.texts.get(sessionId) ?? 'null')
  }

  listSessions() {
    return []
  }

  loadSessionTimeline() {
    return []
  }
}
