/**
 * The accounts that answer through programs of this computer: whether each program is there and signed in, and the road
 * from a missing program to a connected account.
 */
import { create } from 'zustand'
import type { CliCheckResult } from '../../window-bridge/local-clis.ts'
import type { LocalClisBridge } from '../../window-bridge/local-clis-bridge.ts'
import type { BootstrapJobId, BootstrapJobView } from '../../window-bridge/onboarding.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { cliAuthTexts } from './texts.ts'

export const CLI_PROVIDERS = ['claude', 'codex', 'gemini', 'ollama'] as const
export type CliProvider = (typeof CLI_PROVIDERS)[number]

export const CLI_INSTALL_JOBS: Record<CliProvider, BootstrapJobId> = {
  claude: 'install-claude-code',
  codex: 'install-codex',
  gemini: 'install-gemini',
  ollama: 'install-ollama',
}

export type CliAccount = {
  /** Undefined until the program was looked for. */
  installed?: boolean
  authenticated?: boolean
  busy: boolean
  error: string | null
}

type CliAccounts = {
  accounts: Record<CliProvider, CliAccount>
  /** Whether all were looked for once. */
  checked: boolean
  check(): Promise<void>
  /** Installs what is missing and signs in. The outcome stands in the account. */
  connect(provider: CliProvider): Promise<void>
}

type Bridge = Pick<
  LocalClisBridge,
  | 'claudeCodeCheck'
  | 'codexCheck'
  | 'geminiCheck'
  | 'ollamaCheck'
  | 'claudeCodeAuth'
  | 'codexAuth'
  | 'geminiAuth'
  | 'ollamaAuth'
>

type StartJob = (jobId: BootstrapJobId) => Promise<BootstrapJobView>

export function createCliAccounts(bridge: Bridge, startJob: StartJob) {
  const programs = {
    claude: { check: bridge.claudeCodeCheck, signIn: bridge.claudeCodeAuth },
    codex: { check: bridge.codexCheck, signIn: bridge.codexAuth },
    gemini: { check: bridge.geminiCheck, signIn: bridge.geminiAuth },
    ollama: { check: bridge.ollamaCheck, signIn: bridge.ollamaAuth },
  }
  let latestPass = 0

  return create<CliAccounts>((set, get) => {
    const change = (provider: CliProvider, fields: Partial<CliAccount>) =>
      set(({ accounts }) => ({ accounts: { ...accounts, [provider]: { ...accounts[provider], ...fields } } }))

    /** An error of an earlier try stays until the account is connected after all, or what it says is no longer true. */
    function takeCheck(provider: CliProvider, { installed, authenticated = false }: CliCheckResult) {
      const isOver = authenticated || (installed && get().accounts[provider].error === cliAuthTexts.stillSettingUp)
      change(provider, { installed, authenticated, ...(isOver && { error: null }) })
    }

    async function checkOne(provider: CliProvider) {
      const result = await programs[provider].check()
      takeCheck(provider, result)
      return result
    }

    return {
      accounts: { claude: untouched(), codex: untouched(), gemini: untouched(), ollama: untouched() },
      checked: false,
      async check() {
        const pass = ++latestPass
        await Promise.all(
          CLI_PROVIDERS.map(async (provider) => {
            try {
              const result = await programs[provider].check()
              if (pass === latestPass) takeCheck(provider, result)
            } catch (error) {
              console.warn(`[tarvio:onboarding] ${provider} could not be checked: ${errorMessage(error)}`)
              if (get().accounts[provider].installed === undefined) change(provider, { installed: false }) // or its card would wait for ever
            }
          }),
        )
        set({ checked: true })
      },
      async connect(provider) {
        if (get().accounts[provider].busy) return
        change(provider, { busy: true, error: null })
        try {
          change(provider, { error: await connectAccount(provider) })
        } catch (error) {
          change(provider, { error: errorMessage(error) || cliAuthTexts.failed })
        } finally {
          change(provider, { busy: false })
        }
      },
    }

    /** Answers what is amiss, as far as the account's install does not say so itself. */
    async function connectAccount(provider: CliProvider): Promise<string | null> {
      const wasConnected = get().accounts[provider].authenticated
      let found = await checkOne(provider)
      if (!found.installed) {
        const job = await startJob(CLI_INSTALL_JOBS[provider])
        found = await checkOne(provider)
        const isToldByInstall = job.status === 'failed' || job.status === 'waiting-for-user'
        if (!found.installed) return isToldByInstall ? null : cliAuthTexts.stillSettingUp
      }
      if (found.authenticated && !wasConnected) return null // the user has signed in elsewhere meanwhile
      const answer = await programs[provider].signIn()
      await checkOne(provider) // a sign-in that fails leaves an earlier one as it was
      return answer.success ? null : answer.error || cliAuthTexts.notCompleted
    }
  })
}

const untouched = (): CliAccount => ({ busy: false, error: null })

/** One account must be connected where one can be. Ollama needs none for the models of this computer. */
export function canGoOn({ accounts, checked }: Pick<CliAccounts, 'accounts' | 'checked'>): boolean {
  const all = Object.values(accounts)
  const isConnected = accounts.ollama.installed || all.some(({ authenticated }) => authenticated)
  return isConnected || (checked && isNothingInstalled(accounts))
}

export function isNothingInstalled(accounts: CliAccounts['accounts']): boolean {
  return !Object.values(accounts).some(({ installed }) => installed)
}
