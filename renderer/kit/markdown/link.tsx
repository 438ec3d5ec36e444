import type { KeyboardEvent, ReactNode } from 'react'
import { openAddress } from './open-address.ts'
import './link.css'

type LinkProps = {
  /** Others than those of the web and of what was made for the user do not open. */
  address: string
  children: ReactNode
}

/** Opens outside. The page itself never leaves its place, so this is no link of the browser's. */
export function Link({ address, children }: LinkProps) {
  const open = () => {
    if (address) openAddress(address)
  }
  const onKeyDown = ({ key, target, currentTarget }: KeyboardEvent) => {
    if (key === 'Enter' && target === currentTarget) open() // a picture in it is a button of its own
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button would not break over lines, and an anchor could navigate.
    <span className="kit-link" role="link" tabIndex={0} title={address} onClick={open} onKeyDown={onKeyDown}>
      {children}
    </span>
  )
}
