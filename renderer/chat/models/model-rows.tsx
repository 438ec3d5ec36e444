/** The rows that every choice of a model is made of. */
import { Flyout, type IconDrawing, MenuRow, type MenuRowProps } from '../../kit/index.ts'
import { describeAccount } from '../../onboarding/cli-account-status.ts'
import { CLI_INSTALL_JOBS, type CliProvider } from '../../onboarding/cli-accounts.ts'
import type { CatalogModel } from '../../state/model-catalog.ts'
import { useCliAccounts, useOnboardingController, useSessionStore } from '../../stores.ts'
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
  title?: string | undefined
  /** Whoever is chosen goes to work at once, so signing in to it is no choice yet. */
  startsWork?: boolean
}

export function CliModelsRow(props: CliModelsRowProps) {
  const isConnected = useCliAccounts((state) => isReady(props.cli, state))
  return isConnected ? <ConnectedCliRow {...props} /> : <CliToConnectRow {...props} />
}

/** It stays so when the user has signed out of it. */
function useIsCurrent({ chatMode }: CodingCli): boolean {
  return useSessionStore((state) => state.chatMode === chatMode)
}

function CliToConnectRow({ cli, icon, title, startsWork, onPick }: CliModelsRowProps) {
  const take = () => {
    if (!startsWork) onPick({ chatMode: cli.chatMode, modelId: useSessionStore.getState()[cli.chosenIn] })
  }
  return <AccountToConnectRow cli={cli} icon={icon} title={title} isCurrent={useIsCurrent(cli)} onConnected={take} />
}

type AccountToConnectRowProps = Pick<MenuRowProps, 'icon' | 'title'> & {
  cli: { account: CliProvider; name: string }
  isCurrent: boolean
  onConnected: () => void
}

/** Choosing it signs the user in. */
export function AccountToConnectRow({ cli, icon, title, isCurrent, onConnected }: AccountToConnectRowProps) {
  const account = useCliAccounts((state) => state.accounts[cli.account])
  const install = useOnboardingController((controller) => controller.jobs[CLI_INSTALL_JOBS[cli.account]])
  const { text, button, canConnect } = describeAccount(account, install)
  const connect = async () => {
    await useCliAccounts.getState().connect(cli.account)
    if (isReady(cli, useCliAccounts.getState())) onConnected()
  }
  return (
    <MenuRow
      icon={icon}
      label={cli.name}
      hint={text}
      trailing={button}
      checked={isCurrent}
      title={title}
      disabledBecause={canConnect ? undefined : text}
      keepsOpen // how far it is, and why it failed, stands in the row
      onChoose={() => void connect()}
    />
  )
}

/** The row takes the model that the CLI would run anyway; its flyout offers the others. */
function ConnectedCliRow(props: CliModelsRowProps) {
  const { cli, icon, models = cli.models, modelIcon, title, onPick } = props
  const { chatMode, name, chosenIn } = cli
  const isCurrent = useIsCurrent(cli)
  const chosenModel = useSessionStore((state) => state[chosenIn])
  return (
    <Flyout
      label={name}
      icon={icon}
      checked={isCurrent}
      title={title}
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
