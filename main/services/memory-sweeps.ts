/** What works on the memories by itself, while nobody asks. */
import type { Frame } from '../app/frame.ts'
import { createCrossRefSynthesis } from '../memory/sweeps/cross-references.ts'
import { DailyMemory } from '../memory/sweeps/daily-memory.ts'
import { DistillSweep } from '../memory/sweeps/distill-sweep.ts'
import { DreamScheduler } from '../memory/sweeps/dream-scheduler.ts'
import { MemoryDreamer } from '../memory/sweeps/memory-dreamer.ts'
import { createDistillModelClient } from '../memory/sweeps/model-client.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { createModelServices } from './model-services.ts'

type Dependencies = {
  frame: Frame
  models: ReturnType<typeof createModelServices>
  memories: ReturnType<typeof createMemoryServices>
}

/**
 * Builds the sweeps over the one set of organisation memories that it is given. Nothing is started
 * here; the caller gets the objects back.
 */
export function createMemorySweeps({ frame, models, memories }: Dependencies) {
  const { accounts, logMain: log } = frame
  const { organisationMemories } = memories
  // Shared by the clients whose answers are to be JSON. `as const` keeps the literal types, which
  // would otherwise widen to plain strings.
  const json = { response_format: { type: 'json_object' as const }, feature: 'agent' as const }
  const distillSweep = new DistillSweep({
    accounts,
    organisationMemories,
    model: createDistillModelClient(models, { answerTokens: 800, ...json }),
    environment: process.env,
    now: Date.now,
    log,
  })
  // The two models differ in form as well as length: `rem` asks for a JSON object of up to 1,200
  // tokens, `diary` leaves the response format open and gets 600.
  const dreamScheduler = new DreamScheduler({
    accounts,
    organisationMemories,
    models: {
      rem: createDistillModelClient(models, { answerTokens: 1_200, ...json }),
      diary: createDistillModelClient(models, { answerTokens: 600, feature: 'agent' }),
    },
    environment: process.env,
    now: Date.now,
    log: (message) => log(`[dream] ${message}`),
  })
  const memoryDreamer = new MemoryDreamer({
    // A function, not a path, so that the folder is worked out when it is needed and can follow a
    // change of account.
    agentsDir: () => accounts.getAccountTarvioPath('agents'),
    now: Date.now,
    log,
  })
  // Takes the same dreamer that is returned below, so it has to be built after it. A second
  // instance would not share whatever state the first one keeps.
  const dailyMemory = new DailyMemory({
    organisationMemories,
    memoryDreamer,
    model: createDistillModelClient(models, { answerTokens: 800, feature: 'chat', taskKey: 'user-dream' }),
    log,
  })
  return {
    dailyMemory,
    distillSweep,
    dreamScheduler,
    memoryDreamer,
    synthesizeCrossRefs: createCrossRefSynthesis(),
  }
}
