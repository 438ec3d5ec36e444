/** What works on the memories by itself, while nobody asks. */
import type { CrossRefReport } from '../../window-bridge/memory.ts'
import type { Frame } from '../app/frame.ts'
import type { MemoryService } from '../memory/index.ts'
import { DistillSweep } from '../memory/sweeps/distill-sweep.ts'
import { createDistillModelClient } from '../memory/sweeps/model-client.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { createModelServices } from './model-services.ts'

export interface DailyMemory {
  startDailyMemoryTimers(): void
  stopDailyMemoryTimers(): void
}

export interface DreamScheduler {
  /** False when dreams are switched off. */
  startDreamScheduler(): boolean
  stopDreamScheduler(): void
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
  const distillSweep = new DistillSweep({
    accounts,
    organisationMemories,
    model: createDistillModelClient(models, {
      max_completion_tokens: 800,
      response_format: { type: 'json_object' },
      feature: 'agent',
    }),
    environment: process.env,
    now: Date.now,
    log,
  })
  return {
    dailyMemory: notBuiltYet<DailyMemory>('dailyMemory'),
    distillSweep,
    dreamScheduler: notBuiltYet<DreamScheduler>('dreamScheduler'),
    synthesizeCrossRefs: notBuiltYet<SynthesizeCrossRefs>('synthesizeCrossRefs'),
  }
}
