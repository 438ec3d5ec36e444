/*
 * Draws one button for each suggestion, and a click sends its text as a message through the
 * session store.
 */
import { icons } from '../../kit/index.ts'
import { useSessionStore } from '../../stores.ts'
import './suggestion-list.css'

/** Questions that the user may go on with. */
export function SuggestionList({ suggestions }: { suggestions: string[] }) {
  // Selects the action alone, so changes elsewhere in the store don't draw the list again.
  const sendMessage = useSessionStore((state) => state.sendMessage)
  return (
    <div className="suggestions">
      {suggestions.map((suggestion) => (
        <button key={suggestion} type="button" onClick={() => void sendMessage(suggestion)}>
          <icons.followUp size={14} />
          <span>{suggestion}</span>
        </button>
      ))}
    </div>
  )
}
