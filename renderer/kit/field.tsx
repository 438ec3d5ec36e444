/*
 * Draws an input inside FieldFrame, which supplies its describing props; the caller's own are
 * spread last and win.
 */
import type { ComponentPropsWithRef } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'

export function Field({ label, hint, error, ...rest }: ComponentPropsWithRef<'input'> & FieldFrameProps) {
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => <input className="kit-input" {...described} {...rest} />}
    </FieldFrame>
  )
}
