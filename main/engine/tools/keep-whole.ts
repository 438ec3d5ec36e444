import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { settle } from '../../../window-bridge/result.ts'

/**
 * For a text of which the model is shown the beginning: a summary would lack the end of an article, and a command would be run
 * again for the end of its output.
 */
export async function keepWhole(text: string, shownAtOnce = 5_000): Promise<{ note: string }> {
  const path = join(tmpdir(), `tarvio-text-${randomUUID()}.txt`)
  const kept = await settle(writeFile(path, text, { mode: 0o600 }))
  const rest = kept.ok
    ? `Read on in ${path} with execute_command, which shows ${shownAtOnce} characters at a time.`
    : `The rest could not be stored: ${kept.error}`
  return { note: `Only the beginning is shown. ${rest}` }
}
