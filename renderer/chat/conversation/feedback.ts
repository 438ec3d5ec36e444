import { create } from 'zustand'

export type Mark = 'up' | 'down'
type Feedback = {
  /** By message id. */
  marks: Readonly<Record<string, Mark>>
  /** Takes the mark away when the message has it already. */
  toggle(messageId: string, mark: Mark): void
}

/** What the user thinks of answers. It lasts as long as the page and goes nowhere. */
export function createFeedback() {
  return create<Feedback>((set) => ({
    marks: {},
    toggle(messageId, mark) {
      set(({ marks }) => {
        const { [messageId]: before, ...others } = marks
        return { marks: before === mark ? others : { ...others, [messageId]: mark } }
      })
    },
  }))
}
