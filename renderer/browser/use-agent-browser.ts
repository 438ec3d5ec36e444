import { useEffect, useState } from 'react'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { EmbeddedBrowserState } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'

const REFRESH_MS = 1_500

type Command = (agentId: string) => Promise<EmbeddedBrowserState | null>

/** Opens an agent's browser for the user to see, and keeps up with it until they leave. */
export function useAgentBrowser(agentId: string, agentName: string) {
  const [state, setState] = useState<EmbeddedBrowserState | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const accept = (answer: EmbeddedBrowserState | null) => {
    if (answer?.agentId === agentId) setState(answer)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: `accept` only depends on the agent.
  useEffect(() => {
    let isWanted = true
    const refresh = async () => {
      const answer = await settle(tarvio.embeddedBrowserGetState(agentId))
      if (isWanted && answer.ok) accept(answer.value)
    }
    const open = async () => {
      const created = await settle(tarvio.embeddedBrowserCreate(agentId, agentName))
      if (!isWanted) return
      if (!created.ok) return setFailure(created.error)
      await settle(tarvio.embeddedBrowserShow(agentId))
      if (isWanted) await refresh()
    }
    void open()
    const leave = tarvio.onEmbeddedBrowserStateChanged(accept)
    const timer = setInterval(refresh, REFRESH_MS)
    return () => {
      isWanted = false
      leave()
      clearInterval(timer)
      withoutWaiting(tarvio.embeddedBrowserHide())
    }
  }, [agentId, agentName])
  /** What fails shows with the next state. */
  const command = async (run: Command) => {
    const answer = await settle(run(agentId))
    if (answer.ok) accept(answer.value)
  }
  return { state, failure, command }
}
