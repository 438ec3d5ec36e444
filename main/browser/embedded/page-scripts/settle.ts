/** Waits in the page until it is loaded, has stopped changing, is painted and no longer calls itself busy. */
export const PAGE_SETTLE_SCRIPT = `async ({ budgetMs, quietMs, ariaBusyCapMs }) => {
  const start = performance.now()
  const remaining = () => Math.max(0, start + budgetMs - performance.now())
  const sleep = (ms) => new Promise((done) => setTimeout(done, ms))
  let mutations = 0
  const outcome = (ok, step) => ({
    ok,
    ...(!ok && { reason: 'settle_timeout' }),
    duration_ms: Math.round(performance.now() - start),
    settled_at_step: step,
    dom_mutations_observed: mutations,
  })

  if (document.readyState === 'loading') {
    const loaded = new Promise((done) => document.addEventListener('DOMContentLoaded', done, { once: true }))
    await Promise.race([loaded, sleep(remaining())])
    if (remaining() === 0) return outcome(false, 1)
  }

  let lastMutation = performance.now()
  const observer = new MutationObserver((records) => {
    mutations += records.length
    lastMutation = performance.now()
  })
  if (document.body) {
    observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })
  }
  try {
    while (true) {
      const quiet = performance.now() - lastMutation
      if (quiet >= quietMs) break
      if (remaining() === 0) return outcome(false, 2)
      await sleep(Math.max(1, Math.min(quietMs - quiet, remaining())))
    }
  } finally {
    observer.disconnect()
  }
  if (remaining() === 0) return outcome(false, 2)

  await new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)))
  if (remaining() === 0) return outcome(false, 3)

  const isBusy = () => {
    const main = document.querySelector('[role=main]') ?? document.documentElement
    return main.getAttribute('aria-busy') === 'true' || main.querySelector('[aria-busy=true]') !== null
  }
  const busyUntil = performance.now() + Math.min(ariaBusyCapMs, remaining())
  while (isBusy() && performance.now() < busyUntil) await sleep(50)
  if (isBusy() && remaining() === 0) return outcome(false, 4)
  return outcome(true, 5)
}`
