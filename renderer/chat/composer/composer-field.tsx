import {
  type ClipboardEvent,
  Fragment,
  type KeyboardEvent as ReactKeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
} from 'react'
import { focusHome } from '../../kit/index.ts'
import { letterOfKey } from '../../letter-of-key.ts'
import { activeTab, openPanel } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore, useVoiceInput } from '../../stores.ts'
import { hasRightToLeft } from '../right-to-left.ts'
import type { MentionRange } from './mentions.ts'
import { highlightedRow } from './typeahead.ts'
import { HIGHLIGHTED_ROW_ID } from './typeahead-menu.tsx'

export const FIELD_ID = 'composer-field'

/** The text grows with what is written; the field around it scrolls when it has become six lines. */
export function ComposerField({ field }: { field: RefObject<HTMLTextAreaElement | null> }) {
  const text = useComposer((state) => state.text)
  const mentions = useComposer((state) => state.mentions)
  const caret = useComposer((state) => state.caret)
  const isChoosing = useComposer(({ typeahead }) => typeahead !== null && highlightedRow(typeahead) !== undefined)
  const placeholder = usePlaceholder()
  const { edit, pressKey, pasteImage } = useComposer.getState()

  useLayoutEffect(() => {
    if (isDialogOpen()) return
    field.current?.focus({ preventScroll: true })
    if (caret.at !== null) field.current?.setSelectionRange(caret.at, caret.at)
  }, [field, caret])
  useEffect(
    () =>
      tarvio.onWindowShown(() => {
        const isWritingElsewhere = document.activeElement instanceof HTMLTextAreaElement
        if (!isWritingElsewhere && !isDialogOpen()) field.current?.focus()
      }),
    [field],
  )
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => isStrayWord(event) && field.current?.focus({ preventScroll: true })
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [field])

  const onKeyDown = (event: ReactKeyboardEvent) => {
    if (pressKey(event.nativeEvent)) event.preventDefault()
  }
  const onPaste = (event: ClipboardEvent) => {
    const { items, types } = event.clipboardData
    const picture = [...items].find(({ type }) => type.startsWith('image/'))
    // Spreadsheets and text programs add a picture of what was copied there.
    if (!picture || (types.includes('text/plain') && types.includes('text/html'))) return
    event.preventDefault()
    const file = picture.getAsFile()
    if (file) void pasteImage(file)
  }
  return (
    <div className="composer-field" data-right-to-left={hasRightToLeft(text)}>
      {mentions.length > 0 && (
        <div className="composer-mentions" aria-hidden="true">
          {renderOverlayContent(text, mentions)}
        </div>
      )}
      <textarea
        ref={field}
        id={FIELD_ID}
        {...focusHome}
        rows={1}
        aria-label="Message"
        aria-activedescendant={isChoosing ? HIGHLIGHTED_ROW_ID : undefined}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => edit(target.value, target.selectionStart)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
      />
    </div>
  )
}

/** It keeps the keyboard: an API key that the user means to write there must not end up in the chat. */
function isDialogOpen() {
  return document.querySelector('[aria-modal="true"]:not([inert] *)') !== null
}

/**
 * Whoever has read or pressed something beside the field, and then writes or pastes, means the field: the words would go nowhere,
 * and each space would press the button again. In pop-ups and lists of files, letters lead to a row; beside the browser of an
 * agent, they may be a password for the page there.
 */
function isStrayWord({ target, key, code, ctrlKey, metaKey, altKey, defaultPrevented }: KeyboardEvent): boolean {
  const isWord = ctrlKey || metaKey ? letterOfKey({ key, code }) === 'v' : key.length === 1 && key !== ' '
  if (!isWord || altKey || defaultPrevented) return false
  if (openPanel(useSessionStore.getState()) === 'browser') return false
  const pressed = target as Element
  return pressed.matches('body, button') && !pressed.closest('[role="group"], [role="dialog"]') && !isDialogOpen()
}

/** Lies behind the field, whose own text is transparent then. */
function renderOverlayContent(text: string, mentions: readonly MentionRange[]) {
  const parts = mentions.map(({ uid, start, end }, index) => (
    <Fragment key={uid}>
      {text.slice(mentions[index - 1]?.end ?? 0, start)}
      <mark>{text.slice(start, end)}</mark>
    </Fragment>
  ))
  return [...parts, text.slice(mentions.at(-1)?.end)]
}

function usePlaceholder(): string {
  const voiceState = useVoiceInput((state) => state.voiceState)
  const isToAgent = useComposer((state) => state.pill.pillKind === 'agent')
  return useSessionStore((state) => {
    const status = activeTab(state)?.status
    if (status === 'connecting') return 'Initializing...'
    if (voiceState === 'recording') return 'Recording...'
    if (voiceState === 'transcribing') return 'Transcribing...'
    if (status === 'running') return 'Type to queue a message...'
    if (isToAgent) return 'Message...'
    if (state.chatMode === 'build') return 'Describe what you want to build...'
    return state.assistantMode === 'code' ? 'Describe the code task...' : 'Message...'
  })
}
