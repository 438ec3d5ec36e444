/**
 * What an agent has learned from its runs: a lesson for each of the last ones, and a text that it writes itself, with a short
 * brief after each run that went well.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isBoolean, isNumber, isText, listOf, recordOf } from '../../../../window-bridge/shapes.ts'
import { withFolderLock } from '../../../files/folder-lock.ts'
import { JsonListFile } from '../../../files/json-list-file.ts'
import { readTextEnd } from '../../../files/read-text-part.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { consolidatePlaybook } from './consolidate-playbook.ts'
import { shownPart } from './playbook-blocks.ts'

/** Of the text. Nobody has written more by hand. */
const MAX_READ_LENGTH = 200_000

const isPlaybookEntry = recordOf<PlaybookEntry>({
  id: isText,
  timestamp: isNumber,
  taskSummary: isText,
  toolsUsed: listOf(isText),
  success: isBoolean,
  pattern: isText,
  tokenCost: isNumber,
})

type Dependencies = { agentDir: string; now: () => number; log: (message: string) => void }

export class Playbook {
  readonly #dependencies: Dependencies
  readonly #entriesFile: JsonListFile<PlaybookEntry>

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#entriesFile = new JsonListFile(this.#entriesPath, isPlaybookEntry)
  }

  // ---- the lessons

  readPlaybookEntries(): PlaybookEntry[] {
    return this.#entriesFile.read()
  }

  writePlaybookEntries(entries: PlaybookEntry[]): void {
    this.#changeEntries(() => entries)
  }

  /** Answers what the playbook holds by then. A run does not fail because its lesson can't be stored. */
  appendPlaybookEntry(entry: PlaybookEntry): PlaybookEntry[] {
    const append = (entries: PlaybookEntry[]) => consolidatePlaybook([...entries, entry], this.#dependencies.now())
    return this.#changeEntries(append) ?? append(this.readPlaybookEntries())
  }

  clearPlaybookEntries(): void {
    try {
      rmSync(this.#entriesPath, { force: true })
    } catch (error) {
      this.#dependencies.log(`[agent-learning] clear failed: ${errorMessage(error)}`)
    }
  }

  // ---- the text

  /** Empty when there is none. */
  readPlaybookText(): string {
    try {
      return readFileSync(this.#textPath, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
      throw error
    }
  }

  appendPlaybookText(text: string): void {
    this.changePlaybookText((earlier) => `${earlier}\n\n${text}`)
  }

  /** No other process writes meanwhile. null leaves the text as it is. */
  changePlaybookText(change: (text: string) => string | null): void {
    withFolderLock(this.#dependencies.agentDir, () => {
      const text = change(this.readPlaybookText())
      if (text !== null) writeFileAtomically(this.#textPath, text)
    })
  }

  /** For the system prompt. */
  buildPlaybookFileSection(): string {
    const text = shownPart(readTextEnd(this.#textPath, MAX_READ_LENGTH))
    if (!text.trim()) return ''
    return `
## Your playbook (lessons from past runs)

Review these before acting. Apply what you've learned.

${quoted('playbook', text)}
`
  }

  get #entriesPath() {
    return join(this.#dependencies.agentDir, 'playbook.json')
  }

  get #textPath() {
    return join(this.#dependencies.agentDir, 'playbook.md')
  }

  /** null when they could not be written. */
  #changeEntries(change: (entries: PlaybookEntry[]) => PlaybookEntry[]): PlaybookEntry[] | null {
    try {
      return this.#entriesFile.update((entries) => {
        const changed = change(entries)
        entries.splice(0, entries.length, ...changed)
        return changed
      })
    } catch (error) {
      this.#dependencies.log(`[agent-learning] write failed: ${errorMessage(error)}`)
      return null
    }
  }
}
