/** What an agent writes down for its own later runs: topics by file name, single facts, its goal and its lessons. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import { contentOf, positiveNumberOf, textOf } from '../../../engine/tools/argument-values.ts'
import { toLocalDay } from '../../../local-day.ts'
import { dropRunAt, LEDGER_KEYS } from '../../../memory/agents/index.ts'
import type { MemoryNoteType } from '../../../memory/index.ts'
import { forgetMirrors, mirrorKeys } from '../../note-mirrors.ts'
import { openMemories } from '../../runtime/run/open-memories.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellRest } from '../files/file-tools.ts'
import { checkAgentFields } from '../organisation/agent-fields.ts'
import { tellingFailures } from '../telling-failures.ts'
import { splitTags } from './split-tags.ts'

/**
 * Most characters of a topic that one reading gives.
 */
const MAX_READ_LENGTH = 12_000
const SHOWN_OF_FACT = 200
/**
 * Each word compared must occur in a memory for it to be found, so this also bounds how strict
 * that search gets.
 */
const MAX_WORDS_COMPARED = 30

export function createNoteTools() {
  return {
    // ---- topics

    list_memory(_params, { parts }) {
      const topics = parts.stores.notes.list()
      const lines = topics.map(({ filename, type, description }) => `- ${filename} | ${type} | ${description}`)
      return lines.join('\n') || 'No structured memory topics recorded.'
    },

    read_memory(params, { parts }) {
      const filename = textOf(params['filename'])
      const text = parts.stores.notes.read(filename)
      if (text === null) return refuseMissing(filename)
      const skipped = positiveNumberOf(params['skip'], 0)
      // The length of the whole text goes along, so that the answer can say where to read on:
      // "Read on with skip 12000 of" and the total.
      return tellRest(markCut(text.slice(skipped), MAX_READ_LENGTH), MAX_READ_LENGTH, skipped, text.length)
    },

    save_memory: tellingFailures((params, setting) => {
      const { notes } = setting.parts.stores
      const filename = textOf(params['filename'])
      // The name is checked before anything is written, which keeps the index and files elsewhere
      // out of reach.
      if (!notes.isNoteName(filename)) return refuseName(filename)
      notes.save({
        filename,
        name: textOf(params['name']),
        description: textOf(params['description']),
        type: params['type'] as MemoryNoteType,
        content: contentOf(params['content']),
      })
      forgetMirrorsOf(filename, setting) // they would go on telling the earlier text
      return `Saved memory topic ${filename}.`
    }),

    delete_memory: tellingFailures((params, setting) => {
      const { notes } = setting.parts.stores
      const filename = textOf(params['filename'])
      if (!notes.isNoteName(filename)) return refuseName(filename)
      // Done even if the note turns out to be missing, so that copies left without a note are
      // cleared too.
      forgetMirrorsOf(filename, setting)
      if (notes.read(filename) === null) return refuseMissing(filename) // the user would be told that it is forgotten
      notes.delete(filename)
      return `Deleted memory topic ${filename}.`
    }),

    // ---- facts

    remember: tellingFailures((params, setting) => {
      const [content, tags] = [contentOf(params['content']), textOf(params['tags'])]
      // The note is written first, because its file name decides the key of the shared copy. If
      // that copy fails, the fact is still remembered.
      const filename = setting.parts.stores.notes.remember(content, tags)
      mirror(filename, content, tags, setting)
      return `Remembered in ${filename}: ${cutText(content, SHOWN_OF_FACT)}`
    }),

    recall: tellingFailures((params, { parts }) => {
      const { structured } = parts.stores.notes.search(textOf(params['query']))
      if (structured.length === 0) return 'No memories found matching your query.'
      const hits = structured.map(
        ({ header, excerpt, score }, index) =>
          `${index + 1}. ${header.filename} | ${header.type} | ${toLocalDay(new Date(header.modifiedAt))} | score: ${score}\n${excerpt}`,
      )
      return `## Structured Memory\n${hits.join('\n\n')}`
    }),

    forget: tellingFailures((params, setting) => {
      const { agent, stores } = setting.parts
      const { notes } = stores
      const memoryId = textOf(params['memoryId'])
      const filename = memoryId.trim()
      // Both the listed entry and the text have to be taken before the deletion, since the steps
      // after it need them.
      const note = notes.list().find((one) => one.filename === filename)
      const text = notes.readMemoryFile(filename)?.content ?? ''
      // Only a note that can be read loses its shared copies. A wrong name leaves the memories
      // alone.
      if (notes.read(filename) !== null) forgetMirrorsOf(filename, setting)
      const { deleted } = notes.forget(filename)
      if (!deleted) return toolErrorResult('Could not delete memory. The target was not found.')
      // Uses the time at which the deleted note was last changed. A note that was not listed has
      // no such entry here, and the step is left out.
      if (note) dropRunAt(note.modifiedAt, agent.config.id, notes, openMemories(setting.parts))
      return [`Structured memory ${memoryId} deleted.`, ...tellLeftovers(text, setting)].join('\n')
    }),

    // ---- itself

    set_goal: tellingFailures((params, { parts }) => {
      const goal = textOf(params['goal'])
      // Its result is not used: a goal that is too long makes it throw. tellingFailures makes that
      // an error answer, and setGoal is never reached.
      checkAgentFields({ goal })
      parts.agent.hooks.setGoal(goal)
      return `Goal updated: ${goal}`
    }),

    reflect(params, { parts }) {
      const { stores, services } = parts
      const lesson = [
        `### Reflection: ${new Date(services.now()).toISOString().slice(0, 10)}`,
        `**Worked:** ${textOf(params['what_worked'])}`,
        `**Failed:** ${textOf(params['what_failed'])}`,
        `**Adjustment:** ${textOf(params['adjustment'])}`,
      ]
      try {
        // The text is built from what stands there at that moment, so earlier reflections are kept
        // and the new one goes to the end.
        stores.playbook.changePlaybookText((earlier) => `${earlier}\n${lesson.join('\n')}\n`)
      } catch (error) {
        return toolErrorResult(`Failed to write reflection: ${errorMessage(error)}`)
      }
      return 'Reflection recorded in playbook.'
    },
  } satisfies AgentToolExecutors
}

function refuseName(filename: string) {
  return toolErrorResult(`"${filename}" cannot name a memory topic. Use a plain file name, such as project-state.md.`)
}

function refuseMissing(filename: string) {
  return toolErrorResult(`Memory "${filename}" not found`)
}

// ---- each fact also stands among the memories of the organisation, where searches find it

function mirror(filename: string, content: string, tags: string, { parts }: ToolSetting): void {
  const { id, name } = parts.agent.config
  const allTags = ['remember', 'agent-tool', ...splitTags(tags)]
  try {
    // Without a memory service nothing happens here. The first of the mirror keys is the one
    // written, such as remember:bob-meets-at-10-30.
    openMemories(parts)?.set('agent', id, mirrorKeys(filename)[0], content, { createdBy: id, tags: allTags })
  } catch (error) {
    // Only logged, because the note itself is already saved and the agent should not take it for
    // lost.
    parts.services.log(`[${name}] ${filename} is not among the memories: ${errorMessage(error)}`)
  }
}

/** What was made of a conversation, for one, may say the same. The agent can judge that, and leave in what else it says. */
function tellLeftovers(text: string, setting: ToolSetting): string[] {
  // Takes runs of at least three letters or digits in any script. "Garage code: 8842-X" gives
  // Garage, code and 8842. A text without such words gives an empty list, and no search is made.
  const words = text.match(/[\p{L}\p{N}]{3,}/gu)?.slice(0, MAX_WORDS_COMPARED) ?? []
  const memories = openMemories(setting.parts)
  if (!memories || words.length === 0) return []
  // The quotes make each word a plain search term, so that a word such as AND in a note is not
  // read as an operator. All words must occur, as in "Garage" AND "code" AND "8842".
  const query = words.map((word) => `"${word}"`).join(' AND ')
  // Only places open to this agent are searched. The ledger and the copies of notes are held back,
  // since they are not for the agent to rewrite.
  const places = { accessibleScopes: setting.getAccessibleScopes(), withoutKeys: [...LEDGER_KEYS, ...mirrorKeys('')] }
  // Only the places and keys are told. The agent has to read each memory before it judges it.
  const left = memories.ftsSearch(query, places).map(({ entry: { scope, scopeId, key } }) => ({ scope, scopeId, key }))
  if (left.length === 0) return []
  return [
    `These memories may still tell it. Read each with memory_read, and only where it does, write it anew without that, with memory_write: ${JSON.stringify(left)}`,
  ]
}

/** A deleted note goes after them: once it is gone, nobody could ask for this any more. */
function forgetMirrorsOf(filename: string, { parts }: ToolSetting): void {
  // A name without the ending .md gives false, so the memories are not even opened for it.
  const memories = filename.endsWith('.md') && openMemories(parts)
  if (memories) forgetMirrors(filename, parts.agent.config.id, memories)
}
