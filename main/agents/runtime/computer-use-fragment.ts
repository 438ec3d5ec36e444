import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppHost } from '../../../desktop/desktop-shell.ts'

/**
 * What an agent's instructions say about the user's desktop. There is one text for computers on which a whole task can be
 * handed to the desktop controller, and one for the others. Empty when the file is missing.
 */
export function readComputerUseResource(
  { resourcesFolder, appFolder }: Pick<AppHost, 'resourcesFolder' | 'appFolder'>,
  fileName: 'agent-prompt-fragment.md' | 'agent-prompt-fragment-no-claude.md',
): string {
  for (const folder of [resourcesFolder, join(appFolder, 'resources')]) {
    try {
      return readFileSync(join(folder, 'computer-use', fileName), 'utf8').trim()
    } catch {
      // An installed app has its resources beside its code or within it.
    }
  }
  return ''
}
