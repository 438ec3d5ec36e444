import { tmpdir } from 'node:os'
import type { ComputerUsePermissionEvent } from '../../../window-bridge/computer-use.ts'
import { claudeEnvironment, WITHOUT_HISTORY } from '../../cli/claude-environment.ts'
import { findClaudeBinary } from '../../cli/find-claude-binary.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { DesktopGate } from '../safety/desktop-gate.ts'
import { ComputerUseDispatcher } from './computer-use-dispatcher.ts'
import { ComputerUseFileLock } from './computer-use-file-lock.ts'
import { PtyClaudeSession } from './pty-claude-session.ts'

type Dependencies = {
  programs: LocalPrograms
  homeFolder: string
  environment: NodeJS.ProcessEnv
  desktopGate: DesktopGate
  /** Answers a data URL. */
  captureScreenshot: () => Promise<string>
  log: (message: string) => void
}

/** Has the one dispatcher of the app, from its start on. */
export class DesktopController {
  readonly #dependencies: Dependencies
  #dispatcher: ComputerUseDispatcher | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Each session works in the folder that belongs to the mounted account by then. The permission events come from the menus that
   * Claude Code shows while it runs.
   */
  createDispatcher(options: {
    locateSessionFolder: () => string
    onPermissionEvent: (event: ComputerUsePermissionEvent) => void
  }): ComputerUseDispatcher {
    const { programs, homeFolder, log } = this.#dependencies
    const session = new PtyClaudeSession({
      findProgram() {
        const program = findClaudeBinary(programs, homeFolder)
        if (!program) throw new Error('Claude Code is not installed any more.')
        const environment = { ...programs.environmentFor(program), ...claudeEnvironment(), ...WITHOUT_HISTORY }
        return { program, environment }
      },
      homeFolder,
      temporaryFolder: tmpdir(),
      locateFolder: options.locateSessionFolder,
      onPermissionEvent: options.onPermissionEvent,
      log,
    })
    const fileLock = new ComputerUseFileLock(this.#dependencies)
    this.#dispatcher = new ComputerUseDispatcher({ ...this.#dependencies, session, fileLock })
    return this.#dispatcher
  }

  /** null as long as no Claude Code is found. The wizard may install it after the start, and the terminal's PATH comes late too. */
  getComputerUseDispatcher(): ComputerUseDispatcher | null {
    const { programs, homeFolder } = this.#dependencies
    return findClaudeBinary(programs, homeFolder) ? this.#dispatcher : null
  }
}
