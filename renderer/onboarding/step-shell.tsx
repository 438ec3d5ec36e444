import type { ReactNode } from 'react'
import { isFramed } from '../framed.ts'
import { Still } from '../kit/index.ts'
import logo from './pictures/tarvio-logo-large.png'
import './step-shell.css'

/** The frame of every step but the first. On a Mac the window may have no title bar, and its buttons then stand in the header. */
export function StepShell({ children }: { children: ReactNode }) {
  return (
    <div className="step-shell">
      <header data-window-buttons={tarvio.platform === 'darwin' && !isFramed()}>
        <img src={logo} alt="Tarvio" draggable={false} />
      </header>
      <Still className="step-shell-content">
        <main>{children}</main>
      </Still>
    </div>
  )
}
