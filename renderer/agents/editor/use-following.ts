import { useState } from 'react'

/** The user's choice in a view, which follows a value whenever that changes, as long as `mayFollow` the present choice. */
export function useFollowing<Value>(value: Value, mayFollow: (choice: Value) => boolean = () => true) {
  const [choice, setChoice] = useState(value)
  const [seen, setSeen] = useState(value)
  if (value !== seen) {
    setSeen(value)
    if (mayFollow(choice)) setChoice(value)
  }
  return [choice, setChoice] as const
}
