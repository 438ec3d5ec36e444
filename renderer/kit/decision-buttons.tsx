import type { ReactNode } from 'react'
import type { IconDrawing } from './icons.ts'
import './decision-buttons.css'

type Choice = { id: string; label: string; tone: 'allow' | 'deny' | 'neutral'; icon?: IconDrawing }
type DecisionButtonsProps = {
  choices: Choice[]
  onChoose: (id: string) => void
  /** After the answer, and before the question could be read, nothing can be chosen. */
  state?: 'open' | 'busy' | 'answered'
  /** Follows the buttons, such as how many questions wait behind this one. */
  children?: ReactNode
}

/**
 * Allows or denies what an agent wants to do. The order of the choices is the caller's. The next question may come to
 * the same place at once, so neither the second click of a double click nor a key held down answers anything, and a
 * click leaves the focus where the user writes: a key pressed there must not answer the next one.
 */
export function DecisionButtons({ choices, onChoose, state = 'open', children }: DecisionButtonsProps) {
  return (
    <div className="kit-decision" data-state={state}>
      {choices.map(({ id, label, tone, icon: Icon }) => (
        <button
          key={id}
          type="button"
          data-tone={tone}
          aria-disabled={state !== 'open'}
          onMouseDown={(event) => event.preventDefault()}
          onKeyDown={(event) => event.repeat && event.preventDefault()}
          data-once
          onClick={() => state === 'open' && onChoose(id)}
        >
          {Icon && <Icon size={12} weight="bold" />}
          {label}
        </button>
      ))}
      {children}
    </div>
  )
}
