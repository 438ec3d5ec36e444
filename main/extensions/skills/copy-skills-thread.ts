/** Copies skills beside the main thread, since some bring thousands of files. */
import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../../window-bridge/result.ts'
import { copySkillFolder, lastChangeIn } from './skill-folders.ts'

/** A skill that is still being downloaded would be copied without its scripts. */
const SETTLED_MS = 1_000

export type SkillCopy = { name: string; source: string; target: string }
export type CopyTask = { copies: SkillCopy[]; onlySettled: boolean }
export type CopyOutcome = SkillCopy &
  ({ state: 'copied' | 'unsettled' | 'outdated' } | { state: 'failed'; error: string })

const { copies, onlySettled } = workerData as CopyTask
parentPort!.postMessage(
  copies.map((copy): CopyOutcome => {
    // A clock that was put back gives changes of the future; these have settled too.
    if (onlySettled && Math.abs(Date.now() - lastChangeIn(copy.source)) < SETTLED_MS)
      return { ...copy, state: 'unsettled' }
    try {
      return { ...copy, state: copySkillFolder(copy.source, copy.target) ? 'copied' : 'outdated' }
    } catch (error) {
      return { ...copy, state: 'failed', error: errorMessage(error) }
    }
  }),
)
