/** Agents that want to buy, pay or delete something in their browsers. The user answers them one by one. */
import { create } from 'zustand'
import type { AgentsBridge } from '../../window-bridge/agents-bridge.ts'
import { type BrowserConfirmationRequest, MAIN_CHAT_BROWSER_AGENT_ID } from '../../window-bridge/browser.ts'
import type { BrowserBridge } from '../../window-bridge/browser-bridge.ts'
import { settle } from '../../window-bridge/result.ts'

const CANCELLED = 'User cancelled the confirmation request.'

type Confirmations = {
  waiting: BrowserConfirmationRequest[]
  isBusy: boolean
  /** Of the first one. It stays when the answer could not be given. */
  answer(isConfirmed: boolean): Promise<void>
}
type Bridge = Pick<
  BrowserBridge,
  'onBrowserConfirmationRequired' | 'issueBrowserConfirmationToken' | 'cancelBrowserConfirmation'
> &
  Pick<AgentsBridge, 'onAgentStatusUpdate'>

export function createConfirmations(bridge: Bridge) {
  const useConfirmations = create<Confirmations>((set, get) => ({
    waiting: [],
    isBusy: false,
    async answer(isConfirmed) {
      const [request] = get().waiting
      if (!request || get().isBusy) return
      set({ isBusy: true })
      const { agentId, targetFingerprint, actionType, reason } = request
      const action = { agentId, targetFingerprint, actionType }
      const answered = await settle<object>(
        isConfirmed
          ? bridge.issueBrowserConfirmationToken({ ...action, reason })
          : bridge.cancelBrowserConfirmation({ ...action, reason: CANCELLED }),
      )
      set(({ waiting }) => ({
        isBusy: false,
        waiting: answered.ok ? waiting.filter((other) => other !== request) : waiting,
      }))
    },
  }))

  bridge.onBrowserConfirmationRequired((request) => {
    if (request.cancelled) return // the agent learns only now that the user has just refused
    const isKnown = useConfirmations.getState().waiting.some((waiting) => keyOf(waiting) === keyOf(request))
    if (!isKnown) useConfirmations.setState(({ waiting }) => ({ waiting: [...waiting, request] }))
  })
  // One that was stopped or deleted does not try again, whatever the answer.
  bridge.onAgentStatusUpdate((agents) => {
    const isOpen = ({ agentId }: BrowserConfirmationRequest) =>
      agentId === MAIN_CHAT_BROWSER_AGENT_ID || agents.some(({ id, status }) => id === agentId && status !== 'stopped')
    const { waiting } = useConfirmations.getState()
    if (!waiting.every(isOpen)) useConfirmations.setState({ waiting: waiting.filter(isOpen) })
  })
  return useConfirmations
}

/** An agent that tries again asks the same. */
export function keyOf({ agentId, targetFingerprint, actionType }: BrowserConfirmationRequest): string {
  return JSON.stringify([agentId, targetFingerprint, actionType])
}

/** Such as "Destructive Action" for "destructive_action". */
export function reasonLabel(reason: string): string {
  return reason.replaceAll('_', ' ').replace(/\b[a-z]/g, (letter) => letter.toUpperCase())
}
