/**
 * A program that talks to people, in a terminal of its own. Such programs move the cursor in place of writing spaces and print only
 * what changes, so what they say is read off the screen that a terminal would draw.
 */
import { createRequire } from 'node:module'

/** Most starts of the app do without them. */
const require = createRequire(import.meta.url)
const loadPseudoTerminal = () => require('@lydell/node-pty') as typeof import('@lydell/node-pty')
const loadTerminal = () => require('@xterm/headless') as typeof import('@xterm/headless')
const loadWidths = () => require('@xterm/addon-unicode-graphemes') as typeof import('@xterm/addon-unicode-graphemes')

const TERMINAL_TYPE = 'xterm-256color'
const SIZE = { cols: 200, rows: 50 }
/** What has left the screen at its top. */
const MAX_EARLIER_LINES = 5_000

type Command = { program: string; args: string[]; folder: string; environment: NodeJS.ProcessEnv }

export class TerminalProgram {
  /** Its exit code, once all that it said is on the screen. */
  readonly exited: Promise<number>
  readonly screen = new TerminalScreen()
  readonly #pseudoTerminal: ReturnType<ReturnType<typeof loadPseudoTerminal>['spawn']>
  /** null while it runs. */
  exitCode: number | null = null
  /** It was told to end, and nobody waits for it any more. */
  isLeaving = false
  /** A text is on its way. Any other key would end up in the middle of it. */
  isBeingTyped = false

  /** Ends with the app, whatever ends that: its terminal is then gone. */
  constructor({ program, args, folder, environment }: Command) {
    this.#pseudoTerminal = loadPseudoTerminal().spawn(program, args, {
      ...SIZE,
      name: TERMINAL_TYPE,
      cwd: folder,
      env: { ...environment, TERM: TERMINAL_TYPE },
    })
    this.#pseudoTerminal.onData((output) => this.screen.draw(output))
    this.exited = new Promise((resolve) => {
      this.#pseudoTerminal.onExit(async ({ exitCode }) => {
        await this.screen.draw('')
        this.exitCode = exitCode
        resolve(exitCode)
      })
    })
  }

  write(keys: string): void {
    if (this.exitCode === null) this.#pseudoTerminal.write(keys)
  }

  signal(name: 'SIGTERM' | 'SIGKILL'): void {
    if (this.exitCode === null) this.#pseudoTerminal.kill(name)
  }
}

export class TerminalScreen {
  readonly #terminal = new (loadTerminal().Terminal)({
    ...SIZE,
    scrollback: MAX_EARLIER_LINES,
    allowProposedApi: true,
  })
  readonly #listeners = new Set<(output: string) => void>()
  changedAt = Date.now()

  constructor() {
    // Programs leave two columns to an emoji. Otherwise all that follows would stand in the wrong place.
    this.#terminal.loadAddon(new (loadWidths().UnicodeGraphemesAddon)())
  }

  draw(output: string): Promise<void> {
    return new Promise((resolve) => {
      this.#terminal.write(output, () => {
        this.changedAt = Date.now()
        for (const run of this.#listeners) run(output)
        resolve()
      })
    })
  }

  /** Told each output once it is drawn. */
  onDrawn(run: (output: string) => void): () => void {
    this.#listeners.add(run)
    return () => this.#listeners.delete(run)
  }

  /** The oldest first; with those that have left the screen at its top. */
  get allLines(): string[] {
    return this.#readLines(0)
  }

  get visibleLines(): string[] {
    return this.#readLines(this.#terminal.buffer.active.baseY)
  }

  #readLines(first: number): string[] {
    const { active } = this.#terminal.buffer
    return Array.from({ length: active.length - first }, (_, index) =>
      active
        .getLine(first + index)!
        .translateToString()
        .trimEnd(),
    )
  }
}
