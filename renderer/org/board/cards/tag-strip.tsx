/*
 * Shows a unit's name with a menu for renaming and deleting it, and swaps the strip for a text
 * field while it is being renamed. The field ends itself once, by Enter, Escape or losing the
 * focus, and reports whether a key did it. The strip then comes back and takes the focus only
 * after a key, because a user who clicked elsewhere has already chosen where to be.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { icons, Menu, MenuRow, usePopUp, whenLeft } from '../../../kit/index.ts'
import { toSentenceCase } from './card-texts.ts'

type TagStripProps = {
  /** In capitals. */
  tag: string
  scope: 'org' | 'division' | 'department'
  /**
   * The menu needs both callbacks; with one of them missing, just the name is shown.
   */
  onRename?: ((name: string) => void) | undefined
  onDelete?: (() => void) | undefined
}

/** The name of the unit whose seat it is. It can be changed in its place. */
export function TagStrip({ tag, scope, onRename, onDelete }: TagStripProps) {
  const [isNaming, setIsNaming] = useState(false)
  const menu = usePopUp()
  const endNaming = (byKey: boolean) => {
    // The menu's button was unmounted during the naming. It has to be drawn again before the next
    // line can focus it.
    flushSync(() => setIsNaming(false))
    if (byKey) menu.trigger.ref.current?.focus()
  }
  if (isNaming && onRename) return <NameField tag={tag} onEnd={endNaming} onRename={onRename} />
  return (
    <div className="board-tag">
      <span>{toSentenceCase(tag)}</span>
      {onRename && onDelete && (
        <>
          <button
            type="button"
            aria-label={`Open ${scope} actions`}
            title={`${toSentenceCase(scope)} actions`}
            {...menu.trigger}
          >
            <icons.moreVertical size={scope === 'division' ? 14 : 12} weight="bold" />
          </button>
          <Menu
            {...menu.popUp}
            label={`${toSentenceCase(scope)} actions`}
            place={{ side: 'below', align: 'end', gap: 4 }}
          >
            <MenuRow label="Rename" onChoose={() => setIsNaming(true)} />
            <MenuRow label="Delete" danger onChoose={onDelete} />
          </Menu>
        </>
      )}
    </div>
  )
}

type NameFieldProps = { tag: string; onEnd: (byKey: boolean) => void; onRename: (name: string) => void }

function NameField({ tag, onEnd, onRename }: NameFieldProps) {
  // A ref, because it must hold at once. Ending the naming removes the focused field, and a blur
  // from that could commit again before any new state is seen.
  const isEnded = useRef(false)
  const commit = (text: string, byKey: boolean) => {
    if (isEnded.current) return
    isEnded.current = true
    const name = text.trim()
    // The strip is back before the rename is sent, so it shows the old tag until the node brings a
    // new one.
    onEnd(byKey)
    // The comparison minds capitals: for the tag SALES, typing Sales counts as a new name, while
    // an untouched or blank field sends nothing.
    if (name && name !== tag) onRename(name)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault() // or Enter would go on to press the button that gets the focus
    // Escape commits an empty text, which ends the naming without a rename.
    commit(event.key === 'Enter' ? event.currentTarget.value : '', true)
  }
  return (
    <input
      className="board-tag-field"
      defaultValue={tag}
      aria-label="Name"
      // biome-ignore lint/a11y/noAutofocus: it takes the place of what was chosen to be renamed.
      autoFocus
      ref={selectName}
      onBlur={whenLeft((event) => commit(event.target.value, false))}
      onKeyDown={onKeyDown}
    />
  )
}

/**
 * It stands outside the component to stay the same function between renders. React would call a
 * new one after each render and select the text again while the user types. It gets null when the
 * field goes.
 */
function selectName(field: HTMLInputElement | null) {
  field?.select()
}
