import type { ReactNode } from 'react'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import './note.css'

type NoteProps = {
  /** `warn` tells of a failure; `caution` of something to know before going on. */
  tone?: 'default' | 'warn' | 'caution'
  icon?: icons.IconDrawing
  onDismiss?: () => void
  children: ReactNode
}

const toneIcons = { default: icons.info, warn: icons.failed, caution: icons.warning }

/** A boxed remark among the content of a page or dialog. */
export function Note({ tone = 'default', icon: Icon = toneIcons[tone], onDismiss, children }: NoteProps) {
  return (
    <div className="kit-note" data-tone={tone} role={tone === 'warn' ? 'alert' : 'status'}>
      <Icon size={14} />
      <div>{children}</div>
      {onDismiss && <IconButton place="header" icon={icons.close} label="Dismiss" onClick={onDismiss} />}
    </div>
  )
}
