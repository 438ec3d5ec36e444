import { useState } from 'react'
import { useChatStore } from '../../stores.ts'
import { TarvioComputerPanel } from './tarvio-computer-panel.tsx'
import { mainChatCard } from './use-browser-cards.ts'

type MainChatBrowserProps = {
  isInSight: boolean
  /** As in an empty tab. What the user has dismissed stays so meanwhile. */
  isHidden?: boolean
}

/** Below the main chat, once it uses a browser. The user can dismiss each run. Pictures come only while it is in sight. */
export function MainChatBrowser({ isInSight, isHidden = false }: MainChatBrowserProps) {
  const card = useChatStore(mainChatCard)
  const [dismissed, setDismissed] = useState<readonly string[]>([])
  if (isHidden || !card || dismissed.includes(card.runId)) return null
  const dismiss = () => setDismissed([...dismissed, card.runId])
  return <TarvioComputerPanel card={card} isInSight={isInSight} onClose={dismiss} />
}
