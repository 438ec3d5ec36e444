/*
 * Leads through two stages in one dialog: connecting with a key, then choosing models to save. The
 * state lives in a store that `createAddApi` makes for this dialog, and the fields of both stages
 * receive that store and work on it directly. One form covers both stages, and its submit either
 * connects or saves. Closing replaces the store, so nothing typed carries over to the next
 * opening.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { Button, Modal, Note } from '../../kit/index.ts'
import { canConnect, canSave, createAddApi, effectiveName, visibleModels } from './add-api.ts'
import { ConnectFields } from './connect-fields.tsx'
import { ModelChoice } from './model-choice.tsx'
import './add-api.css'

type AddApiModalProps = {
  open: boolean
  onClose: () => void
  /** Models were saved; this one is the last. Some may be left, and the dialog then stays open. */
  onSaved: (provider: CustomApi) => void
  /** Below the field for the key. */
  children?: ReactNode
}

/**
 * Keyed by the store's `busy`; false stands for no progress text.
 */
const BUSY_TEXTS = { idle: false, connecting: 'Connecting…', saving: 'Saving…' } as const

/** Takes an API key and lets the user choose among the models that it opens. */
export function AddApiModal({ open, onClose, onSaved, children }: AddApiModalProps) {
  // The store is itself a hook, kept in state so that it lasts across renders. The initialiser
  // makes it once instead of on each render.
  const [useAddApi, setAddApi] = useState(() => createAddApi(tarvio))
  const formId = useId()
  const state = useAddApi()
  const { stage, busy, error, selectedModels } = state
  const isConnecting = stage === 'connect'
  const isSaving = busy === 'saving'
  const name = effectiveName(state)

  // The arrow function is needed: the store is a function, and React would call it as an updater
  // if it were passed directly.
  const close = () => {
    setAddApi(() => createAddApi(tarvio))
    onClose()
  }
  // The two results are independent. If just some models were saved, the caller hears of the last
  // one and the dialog stays open for the rest; if none were, `onSaved` is not called.
  const saveModels = async () => {
    const { provider, isComplete } = await state.save()
    if (provider) onSaved(provider)
    if (isComplete) close()
  }
  // Keeps the browser from reloading the page, then acts by the stage at the time of the submit.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    void (isConnecting ? state.connect() : saveModels())
  }
  // While saving there is no handler, so a click on the backdrop does nothing, in line with the
  // disabled Back and Cancel buttons.
  const onDismiss = isSaving ? undefined : close
  // The submit button stands in the footer, outside the form element, and reaches it through
  // `formId`. Without that id it would submit nothing.
  return (
    <Modal
      open={open}
      width={520}
      backdrop="blur"
      onBackdropClick={onDismiss}
      // Many services show a key only once, and a stray Escape must not drop it.
      onEscape={state.apiKey ? () => {} : onDismiss}
      title={isConnecting ? 'Add API endpoint' : `Pick models from ${name || 'this provider'}`}
      subtitle={
        isConnecting
          ? 'Paste your API key and click Connect. Tarvio will detect the provider, fetch every available model, and let you pick which ones to enable. Your key stays on this machine, encrypted by your OS keychain.'
          : `${selectedModels.length} of ${visibleModels(state).length} selected. Picked models show up in the model picker grouped under ${name ? `"${name}"` : 'the brand name that you give them'}.`
      }
      footer={
        <>
          {!isConnecting && (
            <Button disabled={isSaving} onClick={state.goBack}>
              Back
            </Button>
          )}
          <Button disabled={isSaving} onClick={close}>
            Cancel
          </Button>
          <Button
            kind="primary"
            type="submit"
            form={formId}
            disabled={isConnecting ? !canConnect(state) : !canSave(state)}
            busy={BUSY_TEXTS[busy]}
          >
            {isConnecting
              ? 'Connect'
              : `Save ${selectedModels.length} ${selectedModels.length === 1 ? 'model' : 'models'}`}
          </Button>
        </>
      }
    >
      <form id={formId} className="add-api" onSubmit={submit}>
        {isConnecting ? <ConnectFields useAddApi={useAddApi} /> : <ModelChoice useAddApi={useAddApi} />}
        {error && (
          <Note tone="warn">
            {error.message}
            {error.advice && <div>{error.advice}</div>}
          </Note>
        )}
      </form>
      {isConnecting && children}
    </Modal>
  )
}
