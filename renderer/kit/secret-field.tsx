/*
 * Draws a text input inside a FieldFrame, with a button that switches between hidden and readable
 * text. The frame passes down the properties that go onto the input, and the caller's own follow
 * them and win where both set the same one.
 */
import { type ComponentPropsWithRef, useState } from 'react'
import { Button } from './button.tsx'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'
import './secret-field.css'

/**
 * `type` is left out because the component switches it itself.
 */
type SecretFieldProps = Omit<ComponentPropsWithRef<'input'>, 'type'> & FieldFrameProps

/** For keys, tokens and passwords. They are hidden unless the user wants to see them. */
export function SecretField({ label, hint, error, ...rest }: SecretFieldProps) {
  // Each field starts hidden whenever it is mounted.
  const [isShown, setShown] = useState(false)
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => (
        <span className="kit-secret">
          <input
            className="kit-input"
            type={isShown ? 'text' : 'password'}
            autoComplete="off"
            autoCapitalize="off"
            autoCorrect="off"
            spellCheck={false}
            {...described}
            {...rest}
          />
          <Button kind="text" aria-label={`${isShown ? 'Hide' : 'Show'} ${label}`} onClick={() => setShown(!isShown)}>
            {isShown ? 'Hide' : 'Show'}
          </Button>
        </span>
      )}
    </FieldFrame>
  )
}
