/*
 * Renders a button that names what answers the next prompts, and a menu whose sections change it.
 * The sections get no props: the button reads the session store, the model lists and the CLI
 * accounts itself, so a new choice reaches it through the stores. Opening the menu fetches the
 * available and the local models again. While nothing is chosen, an effect asks for a default.
 */
import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isY4Model } from '../../../window-bridge/models/model-ids.ts'
import { abovePicker, icons, Menu, MenuDivider, MenuRow, PickerButton, usePopUp } from '../../kit/index.ts'
import { ModelLogo, TarvioLogoMark } from '../../logos/index.ts'
import { modelChoice, useAvailableModels, useCliAccounts, useLocalModels, useSessionStore } from '../../stores.ts'
import { AddModels } from './add-models.tsx'
import { ApiModelsSection } from './api-models.tsx'
import { CLI_MARKS, CliModelSections } from './cli-models.tsx'
import { CloudModelsSection } from './cloud-models.tsx'
import { DownloaderSection } from './downloader.tsx'
import { InstalledLocalModelsSection } from './installed-models.tsx'
import { isBackendChosen } from './model-choice.ts'
import { describeBackend, type ShownBackend } from './model-names.ts'

/** Tells what answers the next prompts, and changes it. */
export function ModelPicker() {
  const { trigger, popUp } = usePopUp()
  const [isAddingApi, setAddingApi] = useState(false)
  useDefaultBackend()
  const { open } = popUp
  // Neither call is awaited, so the menu opens at once with what the stores already hold. The
  // early return keeps closing from starting another fetch.
  useEffect(() => {
    if (!open) return
    void useAvailableModels.getState().refreshAvailableModels()
    void useLocalModels.getState().fetchLocalModels()
  }, [open])

  return (
    <>
      <BackendButton trigger={trigger} />
      <Menu {...popUp} label="Model" width={240} place={abovePicker}>
        <CloudModelsSection />
        <InstalledLocalModelsSection />
        <CliModelSections />
        <ApiModelsSection />
        <DownloaderSection />
        <MenuDivider />
        <MenuRow
          icon={icons.add}
          label="Add API"
          title="Add a custom API endpoint"
          onChoose={() => setAddingApi(true)}
        />
      </Menu>
      <AddModels open={isAddingApi} onClose={() => setAddingApi(false)} />
    </>
  )
}

/** Whenever nothing is chosen, as on a new tab: what the button names must be what answers. */
function useDefaultBackend() {
  const isChosen = useSessionStore(isBackendChosen)
  const hasModels = useAvailableModels((state) => state.models.length > 0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first models are a new chance.
  useEffect(() => {
    if (isChosen) return
    // Each attempt has its own signal. The cleanup aborts it when a choice is made meanwhile, when
    // the list of models fills or empties, or when the picker goes away, so that a late default
    // can be told from a wanted one.
    const leaving = new AbortController()
    void modelChoice.chooseDefault(leaving.signal)
    return () => leaving.abort()
  }, [isChosen, hasModels])
}

type TriggerProps = { trigger: ReturnType<typeof usePopUp>['trigger'] }

function BackendButton({ trigger }: TriggerProps) {
  // The selector builds a new object at every call. useShallow compares the five fields instead of
  // the object, or every change in the session store would render the button again.
  const session = useSessionStore(
    useShallow(({ chatMode, preferredModel, claudeCodeModel, codexModel, geminiModel }) => ({
      chatMode,
      preferredModel,
      claudeCodeModel,
      codexModel,
      geminiModel,
    })),
  )
  const { models, unlistedModel } = useAvailableModels()
  const localModels = useLocalModels((state) => state.localModels)
  const cliAccounts = useCliAccounts()
  const { label, ...backend } = describeBackend({ session, models, unlistedModel, localModels, cliAccounts })
  return (
    <PickerButton {...trigger} picture={<BackendLogo {...backend} />} label={label} flexible title="Switch model" />
  )
}

function BackendLogo({ cli, modelId }: Omit<ShownBackend, 'label'>) {
  const size = 10
  // A CLI goes first, so its mark is shown even when there is a model id too. Without either, the
  // general model icon stands in.
  if (cli) {
    const Mark = CLI_MARKS[cli.chatMode]
    return <Mark size={size} />
  }
  if (!modelId) return <icons.model size={size} />
  return isY4Model(modelId) ? <TarvioLogoMark size={size} /> : <ModelLogo modelId={modelId} size={size} />
}
