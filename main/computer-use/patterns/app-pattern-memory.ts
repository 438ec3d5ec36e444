/** What runs on the desktop have learnt of each program: a note per program, which the user may read and edit. */
import { existsSync, renameSync } from 'node:fs'
import { oneLine } from '../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { FileMemory, type MemorySync, tellingHash } from '../../memory/index.ts'

/**
 * Serves two limits: what is kept for each program, and how many lines a listing gives for all
 * programs together.
 */
const MAX_OBSERVATIONS = 20
const MAX_SLUG_LENGTH = 40

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  memorySync: MemorySync
  now: () => number
  log: (message: string) => void
}

/**
 * Holds the notes of one account at a time and notices a change of account by its folder, so
 * callers needn't tell it.
 */
export class AppPatternMemory {
  readonly #dependencies: Dependencies
  /** Of the account that was mounted at the last use. */
  #opened: { dir: string; notes: FileMemory } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  saveObservation(appName: string, observation: string): void {
    // An observation has to fit on one line, because the note is read back line by line and a
    // break would split it in two.
    const text = oneLine(observation).trim()
    if (!text) return
    const notes = this.#notes()
    const known = readObservations(notes, fileNameFor(appName))
    // A repeated observation is not written again and keeps its old place, so repeating it doesn't
    // save it from dropping out.
    if (!known.includes(text)) saveObservations(notes, appName, [...known, text])
  }

  /** Grouped by program, with what was learnt last at the top. */
  listPatternLines(limit = MAX_OBSERVATIONS): string[] {
    const notes = this.#notes()
    const lines: string[] = []
    // The limit runs across programs in the order of the list: with the default, a program with
    // twenty observations leaves no room for those after it.
    for (const { filename, name } of notes.list()) {
      // Takes off the ending that saveObservations puts on, and keeps the whole name if nothing
      // else is left.
      const app = name.replace(/\s+patterns$/i, '').trim() || name
      for (const observation of readObservations(notes, filename).reverse()) {
        if (lines.length >= limit) return lines
        lines.push(`- ${app}: ${observation}`)
      }
    }
    return lines
  }

  /** Empty while nothing is known. */
  buildMemoryBlock(limit = MAX_OBSERVATIONS): string {
    const lines = this.listPatternLines(limit)
    return lines.length > 0 ? ['Known patterns from previous sessions:', ...lines].join('\n') : ''
  }

  #notes(): FileMemory {
    const { accounts, memorySync, now } = this.#dependencies
    const dir = accounts.getAccountTarvioPath('computer-use', 'memory')
    // The path is asked for at each use. Another folder means another account, whose notes are
    // opened and whose old file is looked for once; a failed takeover is not repeated while this
    // folder stays open.
    if (this.#opened?.dir !== dir) {
      this.#opened = { dir, notes: new FileMemory({ dir, memorySync, now }) }
      this.#migrateLegacyJson(this.#opened.notes)
    }
    return this.#opened.notes
  }

  /** They were once kept in one file. */
  #migrateLegacyJson(notes: FileMemory) {
    const { accounts, log } = this.#dependencies
    const path = accounts.getAccountTarvioPath('memory.json')
    const archive = accounts.getAccountTarvioPath('memory.legacy-migrated.json')
    // The archive marks the takeover as done, so a memory.json that turns up beside it is left
    // alone.
    if (!existsSync(path) || existsSync(archive)) return
    try {
      const file = readJsonFile(path)
      const patterns = file.ok && isRecord(file.value) ? file.value.patterns : undefined
      // Thrown to reach the catch below, which logs it and leaves the file where it is.
      if (!Array.isArray(patterns)) throw new Error('it holds no patterns')
      // The known ones are read anew for each name, since two spellings such as "Finder" and
      // "finder" share a note, and the second must add to what the first has saved.
      for (const [app, observations] of groupByApp(patterns)) {
        // The notes hold some of them already when this was cut short before.
        const known = readObservations(notes, fileNameFor(app))
        // Old observations go before the known ones, so they are the first to drop out: 10 new to
        // the note and 15 known make 25, and the first 5 of the old ones are lost. The Set also
        // removes repeats within the old file.
        saveObservations(notes, app, [...new Set(observations).difference(new Set(known)), ...known])
      }
      // Comes last, so that a failure while saving leaves the old file in place for another
      // attempt.
      renameSync(path, archive)
    } catch (error) {
      log(`[memory] ${path} was not taken over: ${errorMessage(error)}`)
    }
  }
}

function saveObservations(notes: FileMemory, appName: string, observations: string[]) {
  const app = oneLine(appName).trim() || 'Unknown App'
  // The name and description follow the spelling of the latest save, while the file name is the
  // same for all spellings with one slug.
  notes.save({
    filename: fileNameFor(appName),
    name: `${app} patterns`,
    description: `Known computer-use patterns for ${app}`,
    type: 'reference',
    content: observations
      .slice(-MAX_OBSERVATIONS)
      .map((observation) => `- ${observation}`)
      .join('\n'),
  })
}

/** The oldest first. */
function readObservations(notes: FileMemory, filename: string): string[] {
  const lines = notes.readMemoryFile(filename)?.content.split('\n') ?? []
  // The dash is optional, so a line that the user has typed without one counts too. Blank lines
  // are dropped.
  return lines.map((line) => line.replace(/^\s*-\s*/, '').trim()).filter(Boolean)
}

/** Names in another script leave no letters, so a hash tells them apart. */
function fileNameFor(appName: string): string {
  // "Google Chrome!" becomes "google-chrome-" and then "google-chrome". A name without Latin
  // letters or digits shrinks to a single dash and then to nothing, which leads to the hash below.
  const slug = appName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
  return `${slug || `unknown-app${tellingHash('unknown', appName.toLowerCase().trim())}`}-patterns.md`
}

function groupByApp(patterns: unknown[]): Map<string, string[]> {
  const byApp = new Map<string, string[]>()
  for (const pattern of patterns) {
    // Entries of another shape are passed over one by one, so a damaged one doesn't keep the rest
    // from being taken over.
    if (!isRecord(pattern) || !isText(pattern.app) || !isText(pattern.observation)) continue
    const [app, text] = [pattern.app.trim(), oneLine(pattern.observation).trim()]
    if (app && text) byApp.set(app, [...(byApp.get(app) ?? []), text])
  }
  return byApp
}
