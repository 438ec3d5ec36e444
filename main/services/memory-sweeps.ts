/** What works on the memories by itself, while nobody asks. */
import type { CrossRefReport } from '../../window-bridge/memory.ts'
import type { MemoryService } from '../memory/index.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface DailyMemory {
  startDailyMemoryTimers(): void
  stopDailyMemoryTimers(): void
}

export interface DistillSweep {
  isRunning(): boolean
  bootDistillSweep(): void
  stopDistillSweep(): void
  flush(longestMs: number): Promise<void>
}

export interface DreamScheduler {
  /** False when dreams are switched off. */
  startDreamScheduler(): boolean
  stopDreamScheduler(): void
}

/** Links memories that speak of the same things. */
export type SynthesizeCrossRefs = (memories: MemoryService) => Promise<CrossRefReport>

export function createMemorySweeps() {
  return {
    dailyMemory: notBuiltYet<DailyMemory>('dailyMemory'),
    distillSweep: notBuiltYet<DistillSweep>('distillSweep'),
    dreamScheduler: notBuiltYet<DreamScheduler>('dreamScheduler'),
    synthesizeCrossRefs: notBuiltYet<SynthesizeCrossRefs>('synthesizeCrossRefs'),
  }
}
