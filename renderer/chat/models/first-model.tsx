import { useEffect, useState } from 'react'
import { classifyModelKind, isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import type { ProviderModel } from '../../../window-bridge/providers.ts'
import { Button, EmptyState, icons } from '../../kit/index.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { activeTab, openPanel } from '../../state/session-selectors.ts'
import { modelChoice, useAvailableModels, useCliAccounts, useSessionStore } from '../../stores.ts'
import { AddModels } from './add-models.tsx'
import { cliOfMode } from './coding-clis.ts'

type Missing = 'model' | 'key' | 'keyring'

const TEXTS = {
  model: {
    title: 'Connect a model to start',
    hint: 'Paste an API key, or open the menu below for your Claude, Gemini or ChatGPT plan and for free local models.',
  },
  orb: {
    title: 'Connect a model to build orbs',
    hint: 'Paste an API key, or get a free local model in the menu below. Your plans cannot write orbs.',
  },
  key: { title: 'Your API key was refused', hint: 'Add the API again with a valid key, or switch to another model.' },
  keyring: {
    title: 'Your API key is locked',
    hint: "Unlock this computer's keyring: Tarvio asks for its password at each start. If it is a new one, add the API again.",
  },
}

/**
 * Leads someone whose prompts nothing can answer, for want of a model or of a valid key, to a model that does, and opens
 * the card so that they see it.
 */
export function FirstModel() {
  const [missing, setMissing] = useState<Missing>()
  const [isAddingApi, setAddingApi] = useState(false)
  const models = useAvailableModels((state) => state.models)
  const isCliChosen = useSessionStore((state) => cliOfMode(state.chatMode) !== undefined)
  const isBuilding = useSessionStore((state) => state.chatMode === 'build')
  /** One of them may be about to answer. */
  const areClisKnown = useCliAccounts((state) => state.checked)
  const preferredModel = useSessionStore((state) => state.preferredModel)
  const status = useSessionStore((state) => activeTab(state)?.status)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list may come from a new provider, and a run may have found a key refused.
  useEffect(() => {
    void answerOf(tarvio.getAvailableModels()).then((served) =>
      setMissing(served && whatIsMissing(served, preferredModel)),
    )
  }, [models, status, preferredModel])
  const isMissing = missing !== undefined && areClisKnown && !isCliChosen
  const isPanelOpen = useSessionStore((state) => openPanel(state) !== null)
  useEffect(() => {
    if (isPanelOpen) return // opening the card would close it, and the user is at work there
    const { isExpanded, toggleExpanded } = useSessionStore.getState()
    if (isMissing && !isExpanded) toggleExpanded()
  }, [isMissing, isPanelOpen])
  /** A prompt that failed for want of a model or a key is answered after all. */
  const goOn = () => {
    modelChoice.dropUnserved()
    if (isMissing && status === 'failed') void useSessionStore.getState().retryPrompt()
  }
  return (
    <>
      {isMissing && (
        <EmptyState
          icon={icons.model}
          {...TEXTS[missing === 'model' && isBuilding ? 'orb' : missing]}
          action={
            <Button kind="primary" onClick={() => setAddingApi(true)}>
              Add API
            </Button>
          }
        />
      )}
      <AddModels open={isAddingApi} onClose={() => setAddingApi(false)} onAdded={goOn} />
    </>
  )
}

function whatIsMissing(served: ProviderModel[], preferredModel: string | null): Missing | undefined {
  const chatModels = served.filter(({ model }) => isChatPickerKind(classifyModelKind(model)))
  if (!chatModels.length) return 'model'
  const preferred = chatModels.filter(({ model }) => model === preferredModel)
  const asked = preferred.length ? preferred : chatModels
  if (!asked.every(({ isRefused }) => isRefused)) return undefined
  return asked.every(({ isKeyLocked }) => isKeyLocked) ? 'keyring' : 'key'
}
