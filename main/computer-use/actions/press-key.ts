/*
 * Turns the requested key text into one key press or a combination sent through the run's input.
 * Text that yields no key is refused before any window is touched. Otherwise the app's own window
 * is left first, so the keys reach the target program.
 */
import { type ActionArguments, plainTextOf, splitKeys } from './action-arguments.ts'
import { type ActionRun, failed, succeeded } from './action-run.ts'
import type { CuaActionResult } from './cua-action.ts'
import { leaveOwnWindow } from './keyboard.ts'

export async function pressKey(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const text = plainTextOf(args['keys'])
  const keys = splitKeys(text)
  const [key, ...others] = keys
  if (!key) return failed('press_key failed: keys is required, such as "enter" or "cmd+s"', { type: 'key' })
  await leaveOwnWindow(run, 'press_key')
  // The user's own Escape ends the run.
  if (keys.some((one) => one === 'escape' || one === 'esc')) run.desktop.safety.notifyExpectedEscape()
  // "enter" leaves others empty and takes the single press below.
  if (others.length > 0) {
    await run.input.keyCombo(keys)
    return succeeded(`Pressed ${text} ${run.took}`, { type: 'key_combo', keys, tier: 3, tierMs: run.tierMs })
  }
  await run.input.keyPress(key)
  return succeeded(`Pressed ${text} ${run.took}`, { type: 'key', key, tier: 3, tierMs: run.tierMs })
}
