import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { LocalPrograms } from '../../main/programs/local-programs.ts'

/** A computer whose user has only the programs that the test installs, each a real script. */
export class FakePrograms extends LocalPrograms {
  readonly folder: string

  constructor(homeFolder: string) {
    const folder = join(homeFolder, 'programs')
    const environment = { HOME: homeFolder, PATH: [folder, '/usr/bin', '/bin'].join(delimiter) }
    super({ homeFolder, environment, log: () => {} })
    this.folder = folder
  }

  /** `script` is what the program does, in the language of `sh`. */
  install(program: string, script = ''): string {
    const path = join(this.folder, program)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, `#!/bin/sh\n${script}\n`)
    chmodSync(path, 0o755)
    return path
  }

  /** Installs a coding CLI whose runs print these recordings, one after the other. */
  replay(program: string, ...runs: ReplayedRun[]) {
    const replies = runs.map(
      ({ recording, errors = '', exitCode = 0 }, run) =>
        `${run}) ${recording ? `cat '${join(import.meta.dirname, 'cli-recordings', recording)}'; ` : ''}` +
        `printf %s '${errors}' >&2; exit ${exitCode};;`,
    )
    this.install(
      program,
      `run=$(ls "$0".*.input 2>/dev/null | wc -l | tr -d ' ')
       printf '%s\\0' "$@" > "$0.$run.arguments"; cat > "$0.$run.input"
       case $run in ${replies.join('\n')} esac`,
    )
  }

  /** What a replayed CLI was given in each of its runs. */
  runsOf(program: string): { args: string[]; input: string }[] {
    const pathOf = (run: number, what: string) => join(this.folder, `${program}.${run}.${what}`)
    const runs: { args: string[]; input: string }[] = []
    while (existsSync(pathOf(runs.length, 'input'))) {
      const args = readFileSync(pathOf(runs.length, 'arguments'), 'utf8').split('\0').slice(0, -1)
      runs.push({ args, input: readFileSync(pathOf(runs.length, 'input'), 'utf8') })
    }
    return runs
  }

  uninstall(program: string) {
    rmSync(join(this.folder, program))
  }

  override find(program: string): string | null {
    const path = join(this.folder, program)
    return existsSync(path) ? path : null
  }

  override async findWithLoginShell(program: string): Promise<string | null> {
    return this.find(program)
  }
}

/** Under `cli-recordings/`, what the real programs have printed; without one, nothing. */
export type ReplayedRun = { recording?: string; errors?: string; exitCode?: number }
