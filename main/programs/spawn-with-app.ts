import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import type { Socket } from 'node:net'

/**
 * Becomes the program, and leaves a guard in its process group. A line on the guard's input dismisses it; the end of the input
 * without one is the end of the app. The program then has three seconds. Started twice removed, the guard is no child of the
 * program, which may wait for its children.
 */
const GUARDED = `
({ trap '' TERM HUP
  read -r _ && exit
  kill -TERM 0; kill -HUP 0
  for second in 1 2 3; do kill -0 $$ || break; sleep 1; done
  kill -KILL 0; } <&3 >/dev/null 2>&1 &)
exec "$@" 3<&-`

type Options = Omit<SpawnOptions, 'stdio' | 'detached'> & {
  stdio: ['pipe' | 'ignore', 'pipe' | 'ignore' | number, 'pipe' | 'ignore' | number]
}

/**
 * Starts a program in a process group of its own that ends with this process, even when that is killed and can do nothing any
 * more. What the program leaves running at its own end goes on.
 */
export function spawnWithApp(program: string, args: string[], { stdio, ...options }: Options): ChildProcess {
  if (process.platform === 'win32') return spawn(program, args, { ...options, stdio })
  const child = spawn('/bin/sh', ['-c', GUARDED, 'sh', program, ...args], {
    ...options,
    stdio: [...stdio, 'pipe'],
    detached: true,
  })
  const guard = child.stdio?.[3] as Socket | undefined // none where the program could not be started
  guard?.on('error', () => {}).unref() // it ends with the group
  child.once('exit', () => guard?.end('\n', () => guard.destroy()))
  return child
}
