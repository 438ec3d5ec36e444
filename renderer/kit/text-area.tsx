import type { ComponentPropsWithRef } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'

/** Grows with its text, from `rows` lines on. */
export function TextArea({ label, hint, error, ...rest }: ComponentPropsWithRef<'textarea'> & FieldFrameProps) {
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => <textarea className="kit-input" rows={3} {...described} {...rest} />}
    </FieldFrame>
  )
}
