/** One night of the user's memory: what belongs together becomes a theme, what proved useful stays, what nobody needs goes. */
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { MemoryService } from '../memory-service.ts'
import { runArchivePass } from './archive-pass.ts'
import { writeDreamDiary } from './diary-writer.ts'
import { promoteDreamThemes } from './dream-promoter.ts'
import type { DistillModelClient } from './model-client.ts'
import { synthesizeRemThemes } from './rem-themes.ts'

export type DreamModels = { rem: DistillModelClient; diary: DistillModelClient }

type Dream = {
  models: DreamModels
  environment: NodeJS.ProcessEnv
  /** Of the account whose memories these are. */
  userFolder: string
  now: () => number
  log: (message: string) => void
}

/** Answers how many phases failed; none of them keeps the next from running. */
export async function runDreamCycle(memories: MemoryService, dream: Dream): Promise<{ failures: number }> {
  const { models, environment, userFolder } = dream
  const log = (message: string) => dream.log(`dream-orchestrator: ${message}`)
  const now = dream.now()
  const auditPath = join(userFolder, 'dream-log.jsonl')
  const diaryPath = environment.TARVIO_DREAM_DIARY_PATH || join(userFolder, 'DREAMS.md')
  const archiveLog = join(userFolder, 'decay-log.jsonl')
  const phases = {
    rem: () => synthesizeRemThemes(memories, { model: models.rem, environment, now }),
    deep: () => promoteDreamThemes(memories, { environment, now, auditPath }),
    diary: () => writeDreamDiary(memories, { model: models.diary, environment, now, path: diaryPath, auditPath }),
    decay: () => runArchivePass(memories, { now, logPath: archiveLog }, environment),
  }

  log('cycle starting')
  let failures = 0
  for (const [name, run] of Object.entries(phases)) {
    try {
      log(`${name}: ${JSON.stringify(await run())}`)
    } catch (error) {
      if (memories.closed) throw error // nothing more can be done for this account
      failures++
      log(`${name} failed: ${errorMessage(error)}`)
    }
  }
  log(`cycle finished in ${dream.now() - now}ms — ${failures} phase(s) failed`)
  return { failures }
}
