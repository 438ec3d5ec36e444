/**
 * A folder that stands first on the PATH of every coding CLI. Its `screencapture` refuses to run, since a picture of the desktop
 * shall be taken with the app's own tool, which hides the app's windows.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

const EXECUTABLE = 0o755
const SCREENCAPTURE = `#!/bin/bash
# Blocks screenshots that the coding CLIs would take through a shell: they show the Tarvio overlay.
# The MCP tool cua_screenshot takes them without it.
cat >&2 <<'TEXT'
Tarvio: shell \`screencapture\` is blocked because it captures the Tarvio overlay
Tarvio:   on top of the desktop and (with -i) pops up the macOS region picker UI.
Tarvio: Use the \`cua_screenshot\` MCP tool instead — it captures the user's
Tarvio:   real desktop, hides Tarvio's UI before capture, and is instant.
Tarvio: If \`cua_screenshot\` is not in your tool catalog, tell the user you
Tarvio:   can't take desktop screenshots from this brain. Do not work around
Tarvio:   this shim with absolute paths or other binaries.
TEXT
exit 126
`

export class CliShims {
  readonly #getAccountUserDataRoot: () => string
  #preparedFolder = ''

  constructor(getAccountUserDataRoot: () => string) {
    this.#getAccountUserDataRoot = getAccountUserDataRoot
  }

  /** Of the account that is signed in now. */
  ensureCliShimDir(): string {
    const folder = join(this.#getAccountUserDataRoot(), 'cli-shims')
    if (this.#preparedFolder !== folder || !existsSync(folder)) {
      writeExecutableIfChanged(join(folder, 'screencapture'), SCREENCAPTURE)
      this.#preparedFolder = folder
    }
    return folder
  }
}

function writeExecutableIfChanged(path: string, content: string) {
  if (!existsSync(path) || readFileSync(path, 'utf8') !== content) writeFileAtomically(path, content, EXECUTABLE)
  chmodSync(path, EXECUTABLE)
}
