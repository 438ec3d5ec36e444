/** Plain JavaScript, since the machine's own Node runs it too. */
const PARENT_CHECK_MS = 1_000

/**
 * Ends this process with its child, and the child in order when this one is to end.
 * @param {import('node:child_process').ChildProcess} child
 */
export function endWithChild(child) {
  // A Ctrl-C and the end of the terminal reach the child by themselves; a termination is passed on.
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})
  process.on('SIGTERM', () => child.kill())
  child.on('exit', (code) => process.exit(code ?? 1))
  if (process.env.npm_command) whenParentEnds(() => child.kill())
}

/** Between npm and this process stands a shell, which passes no termination on. */
function whenParentEnds(/** @type {() => void} */ run) {
  const parent = process.ppid
  const timer = setInterval(() => {
    if (process.ppid === parent) return
    clearInterval(timer)
    run()
  }, PARENT_CHECK_MS)
}
