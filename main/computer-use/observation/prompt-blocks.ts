/** How a model is told of the windows and of the page that it works with. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import { cutText } from '../../cut-text.ts'
import { quoted } from '../../model-text/quoted.ts'
import type { CuaObservation } from './observation.ts'

/**
 * Counted from the start of the nodes, so background windows that come later are the ones dropped.
 */
const BACKGROUND_TOLD = 3
const ELEMENTS_TOLD = 12
const EXCERPT_LENGTH = 1_800
/** A page may be its own address. */
const MAX_ADDRESS_LENGTH = 2_000
const MAX_TITLE_LENGTH = 200

type Named = { ownerName: string | null; title: string | null }

/** Empty without windows. */
export function buildWorkspacePromptBlock({ desktop: { workspace } }: Pick<CuaObservation, 'desktop'>): string {
  if (!workspace || workspace.nodes.length === 0) return ''
  const { nodes, transition, attentionWindowKey, attentionReason, taskOriginWindow, taskSummary } = workspace
  const ofRole = (role: string) => nodes.filter((node) => node.role === role)
  // Undefined when the key is null or matches no node; the line is then filtered out below.
  const attention = nodes.find(({ key }) => key === attentionWindowKey)
  const [primary] = ofRole('primary')
  const [modal] = ofRole('modal')
  const siblings = ofRole('sibling')
  const background = ofRole('background').slice(0, BACKGROUND_TOLD)
  // Lines that don't apply become null, undefined or false here, which keeps the fixed order
  // readable in one list.
  const lines = [
    '## Window Workspace',
    `Transition: ${transition.kind} — ${transition.summary}`,
    attention && `Attention: ${nameOf(attention)}${attentionReason ? ` (${attentionReason})` : ''}`,
    taskOriginWindow && `Origin: ${nameOf(taskOriginWindow)}`,
    primary && `Primary: ${nameOf(primary)}`,
    modal && `Modal: ${nameOf(modal)}`,
    siblings.length > 0 && `Sibling windows: ${siblings.map(nameOf).join(' | ')}`,
    background.length > 0 && `Background windows: ${background.map(nameOf).join(' | ')}`,
    `Task anchor: ${oneLine(taskSummary)}`,
  ]
  // Drops the lines without content, so no blank line or stray "null" reaches the model.
  return lines.filter(Boolean).join('\n')
}

/** Empty unless a page can be worked with. */
export function buildDomPromptBlock({ browser }: Pick<CuaObservation, 'browser'>): string {
  if (!browser?.available) return ''
  // The default covers a missing list; the field is never null by its type.
  const { url, title, clickableElements = [], domExcerpt, textExcerpt } = browser
  const lines = ['## Browser DOM Snapshot']
  if (url) lines.push(`URL: ${cutText(url, MAX_ADDRESS_LENGTH)}`)
  // Flattened first and cut afterwards, so the limit counts the characters that are really told.
  if (title) lines.push(`Title: ${cutText(oneLine(title), MAX_TITLE_LENGTH)}`)
  if (clickableElements.length > 0) {
    lines.push('', 'Clickable page elements:')
    for (const { tag, text, selector } of clickableElements.slice(0, ELEMENTS_TOLD)) {
      // Flattened as a whole, since the selector comes from the page just as the text does and
      // could hold line breaks too.
      lines.push(oneLine(`- ${tag} | ${text || '[no text]'} | selector: ${selector}`))
    }
  }
  // With || an empty DOM excerpt also gives way to the text.
  const excerpt = domExcerpt || textExcerpt
  // Cut before it is quoted: the other way round, a long excerpt would lose its closing tag. A
  // text of 2,000 characters keeps its first 1,800 between the page-text tags.
  if (excerpt) lines.push('', 'Page excerpt:', quoted('page-text', cutText(excerpt, EXCERPT_LENGTH)))
  return lines.join('\n')
}

function nameOf({ ownerName, title }: Named): string {
  // An empty name counts as none, as null does: a window without owner and title reads "unknown —
  // [untitled]".
  return oneLine(`${ownerName || 'unknown'} — ${title || '[untitled]'}`)
}
