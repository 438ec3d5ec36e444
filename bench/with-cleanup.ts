import type { Cleanup } from '../test/app/device.ts'

/** Ends what was begun, the latest first, also when measuring fails. */
export async function withCleanup<Answer>(measure: (context: Cleanup) => Promise<Answer>): Promise<Answer> {
  const endings: (() => unknown)[] = []
  try {
    return await measure({ after: (run) => void endings.push(run) })
  } finally {
    for (const end of endings.reverse()) await end()
  }
}
