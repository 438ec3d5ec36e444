import type { ComponentPropsWithRef, ReactNode } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'

type TextAreaProps = ComponentPropsWithRef<'textarea'> &
  FieldFrameProps & {
    /** Small controls below the text, inside its frame. */
    bar?: ReactNode
  }

/** Grows with its text, from `rows` lines on. */
export function TextArea({ label, hint, error, bar, rows = 3, ...rest }: TextAreaProps) {
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => {
        const style = { minHeight: `calc(${rows}lh + 14px)` } // one that grows ignores its `rows`
        const area = <textarea className="kit-input" style={style} {...described} {...rest} />
        if (!bar) return area
        return (
          <div className="kit-text-with-bar">
            {area}
            <div>{bar}</div>
          </div>
        )
      }}
    </FieldFrame>
  )
}
