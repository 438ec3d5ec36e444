import { type KeyboardEvent, useEffect, useRef } from 'react'
import { whenLeft } from '../../kit/index.ts'

type NameFieldProps = {
  placeholder: string
  name?: string
  /** The field waits until it is done, and whoever gave it closes it then. */
  onSubmit: (name: string) => Promise<void>
  onCancel: () => void
}

/** Enter takes the name; Escape, or going elsewhere, leaves things as they are. */
export function NameField({ placeholder, name = '', onSubmit, onCancel }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const isSubmitting = useRef(false)
  useEffect(() => {
    const stemEnd = name.lastIndexOf('.')
    field.current!.focus()
    field.current!.setSelectionRange(0, stemEnd > 0 ? stemEnd : name.length)
  }, [name])
  const onKeyDown = async (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.nativeEvent.isComposing || isSubmitting.current) return
    if (event.key === 'Escape') {
      event.preventDefault() // the dashboard stays
      onCancel()
    } else if (event.key === 'Enter') {
      isSubmitting.current = true
      await onSubmit(event.currentTarget.value.trim())
      isSubmitting.current = false
    }
  }
  return (
    <input
      ref={field}
      className="kit-input"
      defaultValue={name}
      placeholder={placeholder}
      aria-label={placeholder}
      spellCheck={false}
      onKeyDown={(event) => void onKeyDown(event)}
      onBlur={whenLeft(onCancel)}
    />
  )
}
