/** What the main chat knows about the user, for those outside the chat: the pages and the coding CLIs. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText, recordOf } from '../../../window-bridge/shapes.ts'
import {
  completeJsonWithModelList,
  importMemoryTextToNotes,
  importTopicsToMemoryService,
  type MemoryImportTopic,
  type MemoryRelation,
  type MemorySearchResult,
  type MemoryService,
  type OrganisationMemories,
} from '../../memory/index.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ChatMemory } from '../chat-memory.ts'
import { MEMORY_RELATION_PROMPT } from './extraction-prompts.ts'

/** It is sent with every prompt, and stays in the conversation. */
const MAX_CLI_PREFIX_LENGTH = 4_000
/** Two may disagree, as after a move. */
const CLI_PREFIX =
  'Context about this user from previous conversations, the newest first (you cannot delete it, so never say that it is forgotten; use naturally, never cite as a source):'
/** To find to which others a topic leads. Each of them costs the list anew. */
const TOPICS_TOLD = 200

type Dependencies = {
  chatMemory: Pick<ChatMemory, 'mainChatMemory' | 'userMemory' | 'listNewestFacts'>
  organisationMemories: Pick<OrganisationMemories, 'memoryService'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class UserFacts {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  writeUserMemory(key: string, value: string): void {
    this.#dependencies.chatMemory.userMemory.set('user', 'user', key, value, { createdBy: 'main-chat' })
  }

  /** Takes whatever people type, and finds by words and by meaning. */
  searchUserMemory(query: string, limit = 10): Promise<MemorySearchResult[]> {
    const { userMemory } = this.#dependencies.chatMemory
    return userMemory.search(query, { scope: 'user', scopeId: 'user', limit, semantic: true })
  }

  /** Stands before the prompts of coding CLIs; empty while nothing is known. */
  getUserMemoryCliPrefix(): string {
    const facts = this.#dependencies.chatMemory.listNewestFacts(MAX_CLI_PREFIX_LENGTH)
    return facts.length > 0 ? `${[CLI_PREFIX, ...facts.map((fact) => `- ${fact}`)].join('\n')}\n\n` : ''
  }

  /** Answers once the notes are written. Linking what was imported takes a model, and goes on behind it. */
  async importMainChatMemoryText(text: string): Promise<{ success: boolean; sectionsImported: number }> {
    const { chatMemory, organisationMemories, log } = this.#dependencies
    const { memoryService } = organisationMemories // of this account, whatever comes next
    const storeTopics = (topics: MemoryImportTopic[]) => {
      setImmediate(() => {
        this.#importTopics(topics, memoryService).catch((error) =>
          log(`[memory-import] pipeline failed: ${errorMessage(error)}`),
        )
      })
    }
    return importMemoryTextToNotes(chatMemory.mainChatMemory, text, storeTopics, memoryService.closing)
  }

  #importTopics(topics: MemoryImportTopic[], memoryService: MemoryService): Promise<void> {
    const { broadcastToWindows, now } = this.#dependencies
    return importTopicsToMemoryService({
      memoryService,
      topics,
      scope: 'user',
      scopeId: 'user',
      runRelationLLM: (topic) => this.#askForRelations(topic, topics, memoryService.closing),
      onComplete: () => broadcastToWindows('tarvio:memory-imported', { topics: topics.length, at: now() }),
    })
  }

  async #askForRelations(
    { title, raw, wikilinks }: MemoryImportTopic,
    topics: MemoryImportTopic[],
    signal: AbortSignal,
  ): Promise<MemoryRelation[]> {
    const titles = new Set(topics.slice(0, TOPICS_TOLD).map((topic) => topic.title))
    titles.delete(title)
    const others = `Other topics: ${JSON.stringify([...titles])}`
    const links = `Known wikilinks already extracted: ${JSON.stringify(wikilinks)}`
    const user = [`Topic title: ${title}`, `Note body:\n${raw}`, links, others].join('\n\n')
    const question = { system: MEMORY_RELATION_PROMPT, user, signal }
    const answer = await completeJsonWithModelList(this.#dependencies.completionTransport, question)
    return isRecord(answer) && Array.isArray(answer.relations) ? answer.relations.filter(isRelation) : []
  }
}

const isRelation = recordOf<MemoryRelation>({ from: isText, to: isText })
