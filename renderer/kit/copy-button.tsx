import { useEffect, useState } from 'react'
import { Button, type ButtonProps } from './button.tsx'
import { IconButton, type IconButtonProps } from './icon-button.tsx'
import * as icons from './icons.ts'
import './copy-button.css'

const COPIED_MS = 1_500

type CopyButtonProps = {
  text: string
  /** Makes it a button with words, which tell "Copied" for a moment. */
  label?: string
  /** Of the button with words. */
  kind?: ButtonProps['kind']
  /** Of the button without words. */
  name?: string
  place?: IconButtonProps['place']
}

export function CopyButton({ text, label, kind, name = 'Copy', place = 'header' }: CopyButtonProps) {
  const [copiedAt, setCopiedAt] = useState(0)
  useEffect(() => {
    if (copiedAt === 0) return
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copiedAt])

  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setCopiedAt(performance.now()),
      () => {}, // the button then simply doesn't say that it copied
    )
  const isCopied = copiedAt !== 0
  const icon = isCopied ? icons.check : icons.copy
  return (
    <span className="kit-copy" data-copied={isCopied}>
      {label ? (
        <Button kind={kind} icon={icon} onClick={copy}>
          {isCopied ? 'Copied' : label}
        </Button>
      ) : (
        <IconButton place={place} icon={icon} label={isCopied ? 'Copied!' : name} onClick={copy} />
      )}
    </span>
  )
}
