import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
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
