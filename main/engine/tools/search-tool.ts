import { existsSync } from 'node:fs'
import { findWrittenName } from '../../files/find-written-name.ts'
import { captureProgram } from '../../programs/capture-program.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'
import { expandPath } from './expand-path.ts'

const MAX_RESULTS = 20
const MAX_DEPTH = '5'
const TIMEOUT_MS = 10_000
/** Or "Ü" would be no large "ü" where the app was not started from a terminal. */
const UTF_8 = { LC_CTYPE: process.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' }

type Dependencies = { homeFolder: string; environment: NodeJS.ProcessEnv }

export function createSearchTool({ homeFolder, environment }: Dependencies) {
  return {
    /** A search that takes too long answers what it has found until then. */
    async search_files(args, turn) {
      const query = textOf(args['query'])
      const directory = findWrittenName(expandPath(textOf(args['directory']) || '~', homeFolder, turn))
      // "-H" goes into the directory when it is a link, as Documents is where it lies on another disk.
      const search = ['-H', directory, '-maxdepth', MAX_DEPTH]
      // "*.pdf" is meant as it stands, but "[2024]" is a part of a name.
      const pattern = `*${query.replace(/[\\[]/g, '\\$&')}*`
      // A Mac writes "ü" as two characters, and names keep them when they are copied.
      const [composed, decomposed] = [pattern.normalize('NFC'), pattern.normalize('NFD')]
      const named = ['(', '-iname', composed, '-o', '-iname', decomposed, ')', '-not', '-path', '*/.*']
      // By itself, find holds back what it has found until there is a lot of it.
      const report = ['-exec', 'printf', '%s\\n', '{}', ';']
      const { output, exitCode } = await captureProgram('find', [...search, ...named, ...report], {
        environment: { ...UTF_8, ...environment },
        timeoutMs: TIMEOUT_MS,
        signal: turn.signal,
        isEnough: (found) => wholeLines(found).length >= MAX_RESULTS,
      })
      const results = wholeLines(output).slice(0, MAX_RESULTS)
      const note = describeGap(directory, results.length, exitCode === null)
      return { query, directory, results, count: results.length, ...(note && { note }) }
    },
  } satisfies ToolExecutors
}

/** A model would take what was found for all that there is. */
function describeGap(directory: string, count: number, wasStopped: boolean): string {
  if (!existsSync(directory)) return `There is no folder ${directory}.`
  if (count === MAX_RESULTS) return `There may be more than these ${MAX_RESULTS}.`
  return wasStopped ? 'The search took too long, so there may be more. Search in a smaller folder.' : ''
}

function wholeLines(text: string): string[] {
  return text.split('\n').slice(0, -1)
}
