import type { ComponentPropsWithRef } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'
import * as icons from './icons.ts'

/** Its children are `option` elements. */
export function SelectField({ label, hint, error, ...rest }: ComponentPropsWithRef<'select'> & FieldFrameProps) {
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => (
        <span className="kit-select">
          <select className="kit-input" {...described} {...rest} />
          <icons.opened size={12} />
        </span>
      )}
    </FieldFrame>
  )
}
