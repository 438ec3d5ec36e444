/**
 * The programs that touch the user's desktop. They run beside the app and speak lines of JSON, the same on each system, so
 * that nothing above this file knows which system it is.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, mkdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppHost, Launch } from '../../desktop/desktop-shell.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'

export const OTHER_SYSTEM = 'Tarvio can control the desktop on macOS and Linux only.'

const COMPILING_TIMEOUT_MS = 30_000
const RETRY_DELAY_MS = 60_000

/**
 * What each is for stands at the head of its source, in `linux/` and in `resources/computer-use/mac/`. Only macOS needs a
 * `window-list`: X11 tells the app itself.
 */
export type HelperProgram =
  'input-daemon' | 'window-list' | 'accessibility-reader' | 'accessibility-actions' | 'escape-monitor'

/** What two of the programs for macOS share. */
const SHARED_SOURCES: Partial<Record<HelperProgram, string[]>> = {
  'accessibility-reader': ['accessibility-elements'],
  'accessibility-actions': ['accessibility-elements'],
}

type Dependencies = {
  app: Pick<AppHost, 'scriptCommand' | 'resourcesFolder' | 'userDataFolder'>
  programs: Pick<LocalPrograms, 'run'>
  platform: NodeJS.Platform
}

export class HelperPrograms {
  readonly #dependencies: Dependencies
  readonly #compiling = new Map<HelperProgram, Promise<string>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Rejects with a sentence where the system has none, or the compiler fails. The first time may take half a minute. */
  async launch(program: HelperProgram, args: string[] = []): Promise<Launch> {
    const { app, platform } = this.#dependencies
    if (platform === 'linux') return app.scriptCommand(join(import.meta.dirname, 'linux', `${program}.ts`), args)
    if (platform !== 'darwin') throw new Error(OTHER_SYSTEM)
    let compiling = this.#compiling.get(program)
    if (!compiling) {
      compiling = this.#compile(program)
      this.#compiling.set(program, compiling)
      // Each try may ask the user to install a compiler.
      compiling.catch(() => setTimeout(() => this.#compiling.delete(program), RETRY_DELAY_MS).unref())
    }
    return { command: await compiling, args, env: {} }
  }

  /** The name holds a hash of the source, so that an update never runs an old program. */
  async #compile(program: HelperProgram): Promise<string> {
    const { app, programs } = this.#dependencies
    // Of this user alone: what lies there gets the right to control the computer.
    const folder = join(app.userDataFolder, 'helper-programs')
    const sources = [program, ...(SHARED_SOURCES[program] ?? [])].map((name) =>
      join(app.resourcesFolder, 'computer-use', 'mac', `${name}.swift`),
    )
    const version = createHash('sha256')
    for (const source of sources) version.update(await readFile(source))
    const binary = join(folder, `${program}-${version.digest('hex').slice(0, 12)}`)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await chmod(folder, 0o700)
    if (existsSync(binary)) return binary
    const unfinished = `${binary}.${process.pid}`
    const compiler = await programs.run('/usr/bin/swiftc', ['-O', '-o', unfinished, ...sources], COMPILING_TIMEOUT_MS)
    if (!compiler.ok) throw new Error(`${program} could not be compiled: ${compiler.error.slice(0, 200)}`)
    await rename(unfinished, binary)
    return binary
  }
}
