/** What works on the memories by itself, while nobody asks. */
import type { CrossRefReport } from '../../window-bridge/memory.ts'
import type { Frame } from '../app/frame.ts'
import type { MemoryService } from '../memory/index.ts'
import { DistillSweep } from '../memory/sweeps/distill-sweep.ts'
import { DreamScheduler } from '../memory/sweeps/dream-scheduler.ts'
import { createDistillModelClient } from '../memory/sweeps/model-client.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { createModelServices } from './model-services.ts'

export interface DailyMemory {
  startDailyMemoryTimers(): void
  stopDailyMemoryTimers(): void
}

/** Links memories that speak of the same things. */
export type SynthesizeCrossRefs = (memories: MemoryService) => Promise<CrossRefReport>

type Dependencies = {
  frame: Frame
  models: ReturnType<typeof createModelServices>
  memories: ReturnType<typeof createMemoryServices>
}

export function createMemorySweeps({ frame, models, memories }: Dependencies) {
  const { accounts, logMain: log } = frame
  const { organisationMemories } = memories
  const json = { response_format: { type: 'json_object' as const }, feature: 'agent' as const }
  const distillSweep = new DistillSweep({
    accounts,
    organisationMemories,
    model: createDistillModelClient(models, { max_completion_tokens: 800, ...json }),
    environment: process.env,
    now: Date.now,
    log,
  })
  const dreamScheduler = new DreamScheduler({
    accounts,
    organisationMemories,
    models: {
      rem: createDistillModelClient(models, { max_completion_tokens: 1_200, ...json }),
      diary: createDistillModelClient(models, { max_completion_tokens: 600, feature: 'agent' }),
    },
    environment: process.env,
    now: Date.now,
    log: (message) => log(`[dream] ${message}`),
  })
  return {
    dailyMemory: notBuiltYet<DailyMemory>('dailyMemory'),
    distillSweep,
    dreamScheduler,
    synthesizeCrossRefs: notBuiltYet<SynthesizeCrossRefs>('synthesizeCrossRefs'),
  }
}
