import { type KeyboardEvent, useRef, useState } from 'react'
import { icons, Menu, MenuRow, usePopUp } from '../../../kit/index.ts'
import { toSentenceCase } from './card-texts.ts'

type TagStripProps = {
  /** In capitals. */
  tag: string
  scope: 'org' | 'division' | 'department'
  onRename?: ((name: string) => void) | undefined
  onDelete?: (() => void) | undefined
}

/** The name of the unit whose seat it is. It can be changed in its place. */
export function TagStrip({ tag, scope, onRename, onDelete }: TagStripProps) {
  const [isNaming, setIsNaming] = useState(false)
  const menu = usePopUp()
  if (isNaming && onRename) return <NameField tag={tag} onEnd={() => setIsNaming(false)} onRename={onRename} />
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

function NameField({ tag, onEnd, onRename }: { tag: string; onEnd: () => void; onRename: (name: string) => void }) {
  const isEnded = useRef(false)
  const commit = (text: string) => {
    if (isEnded.current) return
    isEnded.current = true
    const name = text.trim()
    onEnd()
    if (name && name !== tag) onRename(name)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) commit(event.currentTarget.value)
    if (event.key !== 'Escape') return
    event.preventDefault()
    isEnded.current = true
    onEnd()
  }
  return (
    <input
      className="board-tag-field"
      defaultValue={tag}
      aria-label="Name"
      // biome-ignore lint/a11y/noAutofocus: it takes the place of what was chosen to be renamed.
      autoFocus
      onFocus={(event) => event.target.select()}
      onBlur={(event) => commit(event.target.value)}
      onKeyDown={onKeyDown}
    />
  )
}
