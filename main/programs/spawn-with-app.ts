import { type ChildProcess, execFile, type SpawnOptions, spawn } from 'node:child_process'
import type { Socket } from 'node:net'

const LAST_OUTPUT_TIMEOUT_MS = 1_000
const ASK_GROUP = 'kill -TERM 0; kill -HUP 0'
/**
 * For programs that run commands in groups of their own, and end them when asked. Asked twice, some leave them behind, as they do
 * when they can no longer print. So all that stands below the program is looked up while it lives.
 */
const ASK_PROGRAM = 'find_below; kill -TERM $$'

/**
 * Becomes the program, and leaves a guard in its process group. A line on the guard's input dismisses it; the end of the input
 * without one is the end of the app. The program then has three seconds. Started twice removed, the guard is no child of the
 * program, which may wait for its children.
 */
const guarded = (ask: string) => `
({ trap '' TERM HUP
  below=
  find_below() {
    below="$below $(ps -A -o pid= -o ppid= | awk -v top=$$ '{ parent[$1] = $2 }
      END { for (id in parent) for (up = id; up > 1; up = parent[up]) if (parent[up] == top) { print id; break } }')"
  }
  read -r _ && exit
  ${ask}
  for turn in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15; do kill -0 $$ || break; sleep 0.2 || sleep 1; done
  [ "$below" ] && find_below
  kill -KILL $below; kill -KILL 0; } <&3 >/dev/null 2>&1 &)
exec "$@" 3<&-`

type Options = Omit<SpawnOptions, 'stdio' | 'detached'> & {
  /** The program runs commands in groups of their own. */
  leadsGroups?: boolean
  stdio: ['pipe' | 'ignore', 'pipe' | 'ignore' | number, 'pipe' | 'ignore' | number]
}

/**
 * Starts a program in a process group of its own that ends with this process, even when that is killed and can do nothing any
 * more. What the program leaves running at its own end goes on.
 */
export function spawnWithApp(
  program: string,
  args: string[],
  { stdio, leadsGroups, ...options }: Options,
): ChildProcess {
  if (process.platform === 'win32') return spawn(program, args, { ...options, stdio })
  const child = spawn('/bin/sh', ['-c', guarded(leadsGroups ? ASK_PROGRAM : ASK_GROUP), 'sh', program, ...args], {
    ...options,
    stdio: [...stdio, 'pipe'],
    detached: true,
  })
  const guard = guardOf(child)
  guard?.on('error', () => {}).unref() // it ends with the group
  child.once('exit', () => guard?.end('\n', () => guard.destroy()))
  return child
}

/** Does at once what the end of the app would do: the program is asked to end, and after three seconds nothing of it is left. */
export function endWithGuard(child: ChildProcess): void {
  if (process.platform === 'win32') execFile('taskkill', ['/pid', `${child.pid}`, '/t', '/f'])
  else guardOf(child)?.end()
}

/** A server that the program has left running at its own end would else keep the output open for ever. */
export function closeOutputAfterExit(child: ChildProcess): void {
  child.once('exit', () => {
    const giveUp = setTimeout(() => {
      // What has already arrived is read before.
      setImmediate(() => {
        child.stdout?.destroy()
        child.stderr?.destroy()
      })
    }, LAST_OUTPUT_TIMEOUT_MS)
    child.once('close', () => clearTimeout(giveUp))
  })
}

/** None where the program could not be started. */
function guardOf(child: ChildProcess) {
  return child.stdio?.[3] as Socket | undefined
}
