/** All that can be done with the user's desktop, and seen of it, made once for each process. */
import type { DesktopShell } from '../../../desktop/desktop-shell.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { HelperPrograms } from '../helper-programs.ts'
import { DesktopControls } from './desktop-controls.ts'
import { createDesktopSystem } from './desktop-system.ts'
import { InputDaemon } from './input-daemon.ts'
import { OpenWindows } from './open-windows.ts'
import { TargetDisplay } from './target-display.ts'

type Dependencies = {
  shell: Pick<DesktopShell, 'windows' | 'screen'>
  helpers: Pick<HelperPrograms, 'launch'>
  programs: Pick<LocalPrograms, 'run' | 'runAppleScript'>
  recordDaemonPid: (pid: number) => void
  environment: NodeJS.ProcessEnv
  platform: NodeJS.Platform
  log: (message: string) => void
}

export type UserDesktop = ReturnType<typeof createUserDesktop>

export function createUserDesktop(dependencies: Dependencies) {
  const { shell, helpers, log } = dependencies
  const daemon = new InputDaemon({ ...dependencies, launch: () => helpers.launch('input-daemon') })
  const system = createDesktopSystem({ ...dependencies, daemon })
  const input = new DesktopControls({ daemon, system, appWindows: shell.windows })
  const windows = new OpenWindows({ system, log })
  const screen = new TargetDisplay({ system, daemon, shell, windows, input, log })
  return {
    /** A `DesktopApps`. */
    apps: system,
    input,
    windows,
    screen,
    /** At the end of a run. The next command starts it again. */
    stopInputDaemon: () => daemon.stopInputDaemon(),
    close() {
      daemon.stopInputDaemon()
      system.close()
    },
  }
}
