import type { DesktopShell } from './desktop-shell.ts'

/** The desktop host that this process runs in. Only that one is loaded. */
export async function createShell(): Promise<DesktopShell> {
  if (process.versions.electron) return (await import('./electron/electron-shell.ts')).createElectronShell()
  return (await import('./chromium/chromium-shell.ts')).createChromiumShell()
}
