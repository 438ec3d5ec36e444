/** What the row of an account says, from the account and the install of its program. */
import type { BootstrapJobView } from '../../window-bridge/onboarding.ts'
import { isActiveBootstrapStatus } from './bootstrap-jobs.ts'
import type { CliAccount } from './cli-accounts.ts'
import { cliAuthTexts } from './texts.ts'

type AccountStatus = {
  text: string
  tone: 'plain' | 'muted' | 'done' | 'failed'
  button: string
  /** While an install runs: how far it is, in percent. */
  percent: number | null
  /**
   * The button has its text even when this is false, so whoever draws the row has to look at both.
   */
  canConnect: boolean
}

const { status: texts, button: buttons } = cliAuthTexts

export function describeAccount(account: CliAccount, job: BootstrapJobView | undefined): AccountStatus {
  const { installed, authenticated, busy } = account
  // Drops a job that should not shape the row: one that waits for the user to begin it, or a
  // failed one whose program is there all the same. From here on, undefined means that no install
  // matters.
  const install = job && (isLeftToTheUser(job) || (installed && job.status === 'failed')) ? undefined : job
  const isInstalling = install !== undefined && isActiveBootstrapStatus(install.status)
  // Being busy rules out connecting. A running install does so only while the program is neither
  // found nor signed in, so an installed program can be connected during it.
  return {
    ...describe(account, install, isInstalling),
    button: chooseButton(account, install, isInstalling),
    percent: isInstalling ? (install.progress ?? 0) : null,
    canConnect: !busy && (!isInstalling || installed === true || authenticated === true),
  }
}

/**
 * The first match wins, so an error is told even for an account that is connected.
 */
function describe(account: CliAccount, install: BootstrapJobView | undefined, isInstalling: boolean) {
  const { installed, authenticated, busy, error } = account
  const say = (text: string, tone: AccountStatus['tone'] = 'plain') => ({ text, tone })
  if (error) return say(error, 'failed')
  if (busy) return say(installed === false ? texts.installing : texts.signingIn)
  if (authenticated) return say(texts.connected, 'done')
  if (isInstalling) {
    if (install?.status === 'waiting-for-user') return say(texts.terminal)
    if (install?.status === 'queued') return say(texts.queued)
    return say(`${texts.background}${Math.round(install?.progress ?? 0)}%`)
  }
  if (install?.status === 'failed') return say(install.error || install.message || texts.needsAttention, 'failed')
  // A job left at this point is neither active nor failed. If the program is still reported as not
  // installed, the row says that setup is finishing.
  return say(installed === false && install ? texts.finishing : texts.notConnected, 'muted')
}

/** An install in Terminal begins only when somebody asks for it here, although it is in the queue. */
function isLeftToTheUser({ status, requiresTerminal }: BootstrapJobView): boolean {
  return status === 'idle' || (status === 'queued' && requiresTerminal === true)
}

function chooseButton(
  { installed, authenticated }: CliAccount,
  install: BootstrapJobView | undefined,
  isInstalling: boolean,
) {
  // Here an unknown `installed` counts as not installed. Below, only a plain false does, so an
  // unchecked account without a job is offered the log-in.
  if (isInstalling && !installed) return buttons.installing
  if (authenticated) return buttons.reconnect
  return installed === false || install?.status === 'failed' ? buttons.setUp : buttons.logIn
}
