import type { ReactNode } from 'react'
import './step-heading.css'

type StepHeadingProps = {
  step: number
  /** What the user is to do now. */
  active: boolean
  done: boolean
  children: ReactNode
}

/** Above each part of a dialog that leads through several. */
export function StepHeading({ step, active, done, children }: StepHeadingProps) {
  return (
    <h3 className="kit-step-heading" data-active={active} data-done={done} aria-current={active ? 'step' : undefined}>
      <span>{done ? '✓' : step}</span>
      {children}
    </h3>
  )
}
