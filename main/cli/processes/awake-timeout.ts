const STEP_MS = 10_000

/**
 * Limits programs that go on after a sleep of the computer. A Mac counts that time, too, and with one long timer they would be
 * ended as it wakes up. The answer ends the wait.
 */
export function setAwakeTimeout(run: () => void, ms: number): () => void {
  let timer: NodeJS.Timeout
  const wait = (leftMs: number) => {
    timer = setTimeout(() => (leftMs > STEP_MS ? wait(leftMs - STEP_MS) : run()), Math.min(leftMs, STEP_MS))
  }
  wait(ms)
  return () => clearTimeout(timer)
}
