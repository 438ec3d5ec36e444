/** A field for a date or time is one box for each of its parts. They take only the keys of a user, and go on to the next by themselves. */
import type { BrowserTab } from './browser-tab.ts'
import type { TargetEntry } from './element-targets.ts'
import { keyRecord, pressKey } from './keys.ts'
import type { ChosenOption } from './page-scripts/choose-option.ts'
import { DATE_PART_SCRIPT, type DatePart } from './page-scripts/date-part.ts'

/** null for any other element. */
export async function typeDatePart(
  tab: BrowserTab,
  { backendNodeId, documentId }: TargetEntry,
  text: string,
): Promise<ChosenOption | null> {
  const read = async () => (await tab.callOn(backendNodeId, DATE_PART_SCRIPT)) as DatePart | null
  const part = await read()
  if (!part) return null
  const wanted = text.trim()
  const refuse = ({ min, max, shown }: DatePart) => ({
    changed: false,
    error: `It is only one part of a date or time. It takes ${min} to ${max}, and shows "${shown}".`,
  })
  // The rest of a whole date would end up in the other parts, in another order.
  if (/\d\D+\d/.test(wanted) || Number(wanted) > part.max) return refuse(part)
  await tab.callNode('DOM.focus', backendNodeId)
  tab.expectDocument(documentId)
  if (!wanted) await pressKey(tab, keyRecord('Backspace'))
  for (const character of wanted) await tab.call('Input.dispatchKeyEvent', { type: 'char', text: character })
  const now = (await read()) ?? part
  const holds = Number(now.shown) === Number(wanted) || now.shown.toLowerCase().startsWith(wanted.toLowerCase())
  return !wanted || holds ? { changed: now.shown !== part.shown } : refuse(now)
}
