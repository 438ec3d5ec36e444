import { type ChildProcess, spawn } from 'node:child_process'

/** The end of its input is the end of the app. The program then has three seconds. */
const GUARD = `read -r _; kill -TERM -$0; kill -HUP -$0
  for second in 1 2 3; do kill -0 -$0 || exit; sleep 1; done; kill -KILL -$0`

/**
 * Ends a program with all that it has started when this process ends, even when it is killed and can do nothing any more.
 * The program leads a process group of its own. What it leaves running at its own end goes on.
 */
export function endWithApp(program: ChildProcess): void {
  if (!program.pid || process.platform === 'win32') return
  const guard = spawn('/bin/sh', ['-c', GUARD, `${program.pid}`], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', () => {}) // without it, only an app that is killed leaves the program behind
  guard.unref()
  program.once('exit', () => guard.kill('SIGKILL'))
}
