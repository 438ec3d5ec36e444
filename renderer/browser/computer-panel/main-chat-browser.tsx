import { useState } from 'react'
import { useChatStore } from '../../stores.ts'
import { TarvioComputerPanel } from './tarvio-computer-panel.tsx'
import { mainChatCard } from './use-browser-cards.ts'

/** Below the main chat, once it uses a browser. The user can dismiss each run. */
export function MainChatBrowser() {
  const card = useChatStore(mainChatCard)
  const [dismissed, setDismissed] = useState<readonly string[]>([])
  if (!card || dismissed.includes(card.runId)) return null
  return <TarvioComputerPanel card={card} onClose={() => setDismissed([...dismissed, card.runId])} />
}
