import { useEffect, useRef, useState } from 'react'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { EmbeddedBrowserState } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'

const REFRESH_MS = 1_500

type Command = (agentId: string) => Promise<EmbeddedBrowserState | null>

/**
 * Opens an agent's browser for the user to see, and keeps up with it until they leave. After a change of agent, the tabs of
 * the one before stay until the new ones are known. All browsers count their tabs alike, so until then no command is sent.
 */
export function useAgentBrowser(agentId: string, agentName: string) {
  const [state, setState] = useState<EmbeddedBrowserState | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const shownId = useRef(agentId)
  shownId.current = agentId
  const accept = (answer: EmbeddedBrowserState | null) => {
    if (answer?.agentId !== shownId.current) return
    setState(answer)
    setFailure(null)
  }
  const refresh = async (id: string) => {
    const answer = await settle(tarvio.embeddedBrowserGetState(id))
    if (answer.ok) accept(answer.value)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the functions only look at the agent that is shown.
  useEffect(() => {
    let isWanted = true
    setFailure(null)
    const open = async () => {
      const created = await settle(tarvio.embeddedBrowserCreate(agentId, agentName))
      if (!isWanted) return
      if (!created.ok) return setFailure(created.error)
      await settle(tarvio.embeddedBrowserShow(agentId))
      if (isWanted) await refresh(agentId)
    }
    void open()
    const leave = tarvio.onEmbeddedBrowserStateChanged(accept)
    const timer = setInterval(() => void refresh(agentId), REFRESH_MS)
    return () => {
      isWanted = false
      leave()
      clearInterval(timer)
      withoutWaiting(tarvio.embeddedBrowserHide())
    }
  }, [agentId, agentName])

  const isKnown = state?.agentId === agentId
  /** What fails shows with the next state. */
  const command = async (run: Command) => {
    if (!isKnown) return
    const answer = await settle(run(agentId))
    if (!answer.ok) return
    if (answer.value) accept(answer.value)
    else await refresh(agentId)
  }
  return { state, isKnown, failure, command }
}
