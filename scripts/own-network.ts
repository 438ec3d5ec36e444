import { spawnSync } from 'node:child_process'

/**
 * The app listens on fixed ports; in a network of its own a test run disturbs nobody, and reaches nobody outside. Answers
 * the command as it is where the system gives no such network.
 */
export function inOwnNetwork(command: string[]): string[] {
  if (!canHaveOwnNetwork()) return command
  return ['unshare', '--net', 'sh', '-c', 'ip link set lo up && exec "$@"', 'sh', ...command]
}

export function canHaveOwnNetwork(): boolean {
  return process.platform === 'linux' && spawnSync('unshare', ['--net', 'ip', 'link', 'set', 'lo', 'up']).status === 0
}
