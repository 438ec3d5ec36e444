import { type KeyboardEvent, useState } from 'react'
import { IconButton, icons } from '../../kit/index.ts'
import { useSessionStore } from '../../stores.ts'

/** Where the user writes. It fills the pill at the bottom of the overlay, which grows with it. */
export function InputBar() {
  const [text, setText] = useState('')
  const sendMessage = useSessionStore((state) => state.sendMessage)
  const send = () => {
    if (!text.trim()) return
    void sendMessage(text)
    setText('')
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    send()
  }
  return (
    <div style={{ display: 'flex', alignItems: 'center', gap: 8, padding: '9px 10px 9px 18px' }}>
      <textarea
        rows={1}
        aria-label="Message"
        placeholder="Ask anything"
        style={{ flex: 1, resize: 'none', border: 0, background: 'none', color: 'inherit', font: 'inherit' }}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <IconButton
        place="composer"
        tone="accent"
        icon={icons.send}
        label="Send"
        disabled={!text.trim()}
        onClick={send}
      />
    </div>
  )
}
