import type { ReactNode } from 'react'
import { StepHeadline } from './step-headline.tsx'
import './step-columns.css'

type StepColumnsProps = {
  headline: string
  text: string
  children: ReactNode
  /** On dotted paper beside the text. */
  pictures: ReactNode
  picturesFirst?: boolean
}

/** What to do on one side, what it is good for on the other. */
export function StepColumns({ headline, text, children, pictures, picturesFirst = false }: StepColumnsProps) {
  const paper = <div className="paper step-columns-pictures">{pictures}</div>
  return (
    <div className="step-columns">
      {picturesFirst && paper}
      <section>
        <StepHeadline>{headline}</StepHeadline>
        <p className="step-columns-text">{text}</p>
        {children}
      </section>
      {!picturesFirst && paper}
    </div>
  )
}
