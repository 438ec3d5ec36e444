import { focusHome } from '../kit/index.ts'

/** Each step begins here for the keyboard and for those who listen: the button that led to it is gone. */
export function StepHeadline({ children }: { children: string }) {
  return (
    <h1 className="step-headline" tabIndex={-1} {...focusHome}>
      {children}
    </h1>
  )
}
