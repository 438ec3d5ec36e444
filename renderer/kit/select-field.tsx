import type { ComponentPropsWithRef } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'
import * as icons from './icons.ts'

type SelectFieldProps = ComponentPropsWithRef<'select'> &
  FieldFrameProps & {
    /** In a `bar` it is as wide as its text, and nothing stands around it. */
    look?: 'field' | 'bar'
  }

/** Its children are `option` elements. */
export function SelectField({ label, hint, error, look = 'field', ...rest }: SelectFieldProps) {
  const select = (props: object) => (
    <span className="kit-select" data-look={look}>
      <select className="kit-input" {...props} {...rest} />
      <icons.opened size={12} />
    </span>
  )
  if (look === 'bar') return select({ 'aria-label': label })
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {select}
    </FieldFrame>
  )
}
