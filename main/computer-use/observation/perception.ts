const MIN_ELEMENTS = 5
const FAILURES_BEFORE_UPGRADE = 3

/** When the elements alone don't tell enough, a picture comes along; when that doesn't help, a better model. */
export function decidePerception(nodeCount: number, consecutiveFailures: number, stepNumber: number, parseOk: boolean) {
  return {
    includeScreenshot: stepNumber === 0 || nodeCount < MIN_ELEMENTS || !parseOk || consecutiveFailures >= 1,
    upgradeModel: consecutiveFailures >= FAILURES_BEFORE_UPGRADE,
  }
}
