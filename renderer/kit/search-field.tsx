import { type KeyboardEvent, useRef } from 'react'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import './search-field.css'

type SearchFieldProps = {
  value: string
  /** Called at each key; whoever searches far away waits for a pause first. */
  onChange: (value: string) => void
  /** Also the accessible name. */
  placeholder: string
  onKeyDown?: (event: KeyboardEvent) => void
  autoFocus?: boolean
}

export function SearchField({ value, onChange, placeholder, onKeyDown, autoFocus }: SearchFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const clear = () => {
    onChange('')
    field.current?.focus()
  }
  return (
    <div className="kit-search">
      <icons.search size={14} />
      <input
        ref={field}
        className="kit-input"
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
        placeholder={placeholder}
        aria-label={placeholder}
        // biome-ignore lint/a11y/noAutofocus: only for pop-ups and dialogs that open to be searched.
        autoFocus={autoFocus}
        spellCheck={false}
      />
      {value && <IconButton place="mark" icon={icons.close} label="Clear" onClick={clear} />}
    </div>
  )
}
