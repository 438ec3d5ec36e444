/*
 * Shows the cloud models as one row of the model menu. A signed-out account gets a row for
 * connecting it, and connecting picks the first cloud model; otherwise the row opens a flyout with
 * the free models and those that need a subscription. Both forms are marked as current when the
 * chosen model is in the cloud catalogue.
 */
import { Flyout, MenuGroup } from '../../kit/index.ts'
import { modelMark, OllamaLogoMark } from '../../logos/index.ts'
import { type CatalogModel, TARVIO_CLOUD_MODELS } from '../../state/model-catalog.ts'
import { modelChoice, useCliAccounts } from '../../stores.ts'
import { AccountToConnectRow, ChatModelRow, useChosenModel } from './model-rows.tsx'

/** What the row takes when no other model is picked beside it. */
const FIRST_CLOUD_MODEL = 'qwen3-coder-next:cloud'

/**
 * Ollama is not among `CODING_CLIS`, so the connecting row gets this small record as its `cli`.
 * `as const` keeps `account` a literal type instead of any string.
 */
const OLLAMA_CLOUD = { account: 'ollama', name: 'Ollama Cloud' } as const

/**
 * Together with the next list this splits the catalogue without overlap: a model that lacks the
 * flag counts as free.
 */
const free = TARVIO_CLOUD_MODELS.filter(({ requiresSubscription }) => !requiresSubscription)
const forSubscribers = TARVIO_CLOUD_MODELS.filter(({ requiresSubscription }) => requiresSubscription)

/** Models that the Ollama daemon of this computer passes on to its maker's servers. */
export function CloudModelsSection() {
  const chosenModel = useChosenModel()
  // Undefined when the chosen model is not a cloud one; the row then has no check mark and no
  // model name at its end.
  const chosen = TARVIO_CLOUD_MODELS.find(({ id }) => id === chosenModel)
  // Compared with `false` on purpose: a state that is not known yet does not count as signed out,
  // so the flyout is shown meanwhile.
  const isSignedOut = useCliAccounts(({ accounts }) => accounts.ollama.authenticated === false)
  // Serves both forms of the row: a click on the flyout's own row, and the moment after an account
  // was connected.
  const takeFirst = () => modelChoice.pick({ chatMode: 'chat', modelId: FIRST_CLOUD_MODEL })
  // This early return has to stay below the hooks, because React needs them called in the same
  // order at each render.
  if (isSignedOut) {
    return (
      <AccountToConnectRow
        cli={OLLAMA_CLOUD}
        icon={OllamaLogoMark}
        isCurrent={chosen !== undefined}
        onConnected={takeFirst}
      />
    )
  }
  return (
    <Flyout
      icon={OllamaLogoMark}
      label="Ollama"
      trailing={chosen?.label}
      checked={chosen !== undefined}
      onChoose={takeFirst}
      width={276}
      maxHeight={360}
    >
      <MenuGroup label="Free">{free.map(cloudModelRow)}</MenuGroup>
      <MenuGroup label="Requires Ollama subscription" quiet>
        {forSubscribers.map(cloudModelRow)}
      </MenuGroup>
    </Flyout>
  )
}

/**
 * Passed directly to `map` for both groups, so the key is set here and a model looks the same in
 * either of them.
 */
function cloudModelRow({ id, label, desc }: CatalogModel) {
  return <ChatModelRow key={id} id={id} icon={modelMark(id)} label={label} trailing={desc} onPick={modelChoice.pick} />
}
