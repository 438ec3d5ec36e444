/** The rows that every choice of a model is made of. */
import { Flyout, type IconDrawing, MenuRow, type MenuRowProps } from '../../kit/index.ts'
import type { CatalogModel } from '../../state/model-catalog.ts'
import { useCliAccounts, useSessionStore } from '../../stores.ts'
import { type CodingCli, cliOfMode } from './coding-clis.ts'
import { isReady, type ModelPick } from './model-choice.ts'

export type OnPick = { onPick: (pick: ModelPick) => void }

type ChatModelRowProps = OnPick & Pick<MenuRowProps, 'icon' | 'trailing' | 'action'> & { id: string; label: string }

export function ChatModelRow({ id, onPick, ...row }: ChatModelRowProps) {
  const isChosen = useChosenModel() === id
  return <MenuRow {...row} checked={isChosen} onChoose={() => onPick({ chatMode: 'chat', modelId: id })} />
}

/** Null while a coding CLI answers, or nothing is chosen. */
export function useChosenModel(): string | null {
  return useSessionStore(({ chatMode, preferredModel }) => (cliOfMode(chatMode) ? null : preferredModel))
}

type CliModelsRowProps = OnPick & {
  cli: CodingCli
  icon: IconDrawing
  models?: readonly CatalogModel[]
  modelIcon?: IconDrawing | undefined
  /** The tooltip of one that is ready. */
  title?: string | undefined
  /** Of one that is not. */
  wayToConnect: string
}

/** The row takes the model that the CLI would run anyway; its flyout offers the others. */
export function CliModelsRow(props: CliModelsRowProps) {
  const { cli, icon, models = cli.models, modelIcon, title, wayToConnect, onPick } = props
  const { chatMode, name, chosenIn } = cli
  const isCurrent = useSessionStore((state) => state.chatMode === chatMode)
  const chosenModel = useSessionStore((state) => state[chosenIn])
  const isConnected = useCliAccounts((state) => isReady(cli, state))
  return (
    <Flyout
      label={name}
      icon={icon}
      checked={isCurrent}
      title={title}
      disabledBecause={isConnected ? undefined : wayToConnect}
      onChoose={() => onPick({ chatMode, modelId: chosenModel })}
      heading="Model"
      width={280}
    >
      {models.map(({ id, label, desc }) => (
        <MenuRow
          key={id}
          icon={modelIcon}
          label={label}
          trailing={desc}
          checked={chosenModel === id}
          onChoose={() => onPick({ chatMode, modelId: id })}
        />
      ))}
    </Flyout>
  )
}
