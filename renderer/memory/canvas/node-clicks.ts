const DOUBLE_CLICK_MS = 250

type Clicks = { click: (id: string) => void; doubleClick: (id: string) => void }

/** Tells single clicks from double ones: a node that is clicked twice in short time is never clicked once. */
export function createNodeClicks(report: Clicks) {
  let waiting: { id: string; timer: ReturnType<typeof setTimeout> } | null = null

  function cancel() {
    clearTimeout(waiting?.timer)
    waiting = null
  }
  return {
    click(id: string) {
      const isSecond = waiting?.id === id
      cancel()
      if (isSecond) return report.doubleClick(id)
      const timer = setTimeout(() => {
        waiting = null
        report.click(id)
      }, DOUBLE_CLICK_MS)
      waiting = { id, timer }
    },
    cancel,
  }
}
