export function isProcessRunning(pid: number): boolean {
  if (pid <= 0) return false // these stand for groups of processes
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it belongs to somebody else
  }
}
