import { execFile } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { DesktopInput } from '../desktop/desktop.ts'

const TOOL_TIMEOUT_MS = 3_000
const WRITING_TIMEOUT_MS = 5_000
const MAX_CLIPBOARD_BYTES = 1_000_000
const PASTING_MS = 100
/** Pictures and files, as `clipboard info` names them. Only text can be put back. */
const NOT_TEXT = /«class (PNGf|furl|JPEG|TIFF|icns|PDF )»|TIFF picture|GIF picture|JPEG picture|alias|picture/i

/** Over the clipboard, which then gets its old text back. False when the text has to be typed. */
export async function pasteText(text: string, input: Pick<DesktopInput, 'keyCombo'>): Promise<boolean> {
  if (await holdsMoreThanText()) return false
  const saved = await readClipboard()
  if (saved === null) return false // it could not be put back
  try {
    await writeClipboard(text)
    if ((await readClipboard()) !== text) return false
    await input.keyCombo(['cmd', 'v'])
    await wait(PASTING_MS)
    return true
  } finally {
    await writeClipboard(saved).catch(() => {})
  }
}

async function holdsMoreThanText(): Promise<boolean> {
  const options = { timeout: TOOL_TIMEOUT_MS }
  const info = await promisify(execFile)('/usr/bin/osascript', ['-e', 'clipboard info'], options).catch(() => null)
  return info !== null && NOT_TEXT.test(info.stdout)
}

/** null when it can't be read, or is too long. */
async function readClipboard(): Promise<string | null> {
  const options = { timeout: TOOL_TIMEOUT_MS, maxBuffer: MAX_CLIPBOARD_BYTES, env: UTF8 }
  return promisify(execFile)('/usr/bin/pbpaste', [], options).then(
    ({ stdout }) => stdout,
    () => null,
  )
}

function writeClipboard(text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = execFile('/usr/bin/pbcopy', [], { timeout: WRITING_TIMEOUT_MS, env: UTF8 }, (error) =>
      error ? reject(error) : resolve(),
    )
    child.stdin!.on('error', () => {}) // its end tells more
    child.stdin!.end(text)
  })
}

/** An app that was not started from a terminal has no language, and these tools then turn umlauts into question marks. */
const UTF8 = { ...process.env, LANG: 'en_US.UTF-8' }
