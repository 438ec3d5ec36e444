import { type ChildProcess, spawn } from 'node:child_process'

/** Learns the program's process group; the end of its input is then the end of the app. The program has three seconds left. */
const GUARD = `read -r group && { read -r _; kill -TERM -$group; kill -HUP -$group
  for second in 1 2 3; do kill -0 -$group || exit; sleep 1; done; kill -KILL -$group; }`

/**
 * Ends a program with all that it has started when this process ends, even when it is killed and can do nothing any more.
 * `start` lets the program lead a process group of its own. What it leaves running at its own end goes on.
 */
export function endWithApp<Program extends ChildProcess>(start: () => Program): Program {
  if (process.platform === 'win32') return start()
  // The guard stands ready first: between the two starts, the app could be killed.
  const guard: ChildProcess = spawn('/bin/sh', ['-c', GUARD], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  // Without a guard, only an app that is killed leaves the program behind.
  guard.on('error', () => {})
  guard.stdin?.on('error', () => {})
  const dismissGuard = () => guard.kill('SIGKILL')
  guard.unref()
  try {
    const program = start()
    if (program.pid) guard.stdin?.write(`${program.pid}\n`)
    program.once('exit', dismissGuard).once('error', dismissGuard)
    return program
  } catch (error) {
    dismissGuard()
    throw error
  }
}
