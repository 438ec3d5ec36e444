import type { KeyboardEvent, ReactNode } from 'react'
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import './link.css'

type LinkProps = {
  /** Only web addresses open. */
  address: string
  children: ReactNode
}

/** Opens outside. The page itself never leaves its place, so this is no link of the browser's. */
export function Link({ address, children }: LinkProps) {
  const open = () => {
    if (address) withoutWaiting(tarvio.openExternal(address))
  }
  const onKeyDown = ({ key }: KeyboardEvent) => key === 'Enter' && open()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button would not break over lines, and an anchor could navigate.
    <span className="kit-link" role="link" tabIndex={0} title={address} onClick={open} onKeyDown={onKeyDown}>
      {children}
    </span>
  )
}
