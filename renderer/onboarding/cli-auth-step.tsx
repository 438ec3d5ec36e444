import { type ReactNode, useEffect } from 'react'
import { Button, ConnectionCard, Progress, Spinner } from '../kit/index.ts'
import { ClaudeLogoMark, GeminiLogoMark, OllamaLogoMark, OpenAILogoMark } from '../logos/index.ts'
import { useCliAccounts, useOnboardingController } from '../stores.ts'
import { isCompleteBootstrapStatus } from './bootstrap-jobs.ts'
import { describeAccount } from './cli-account-status.ts'
import { CLI_INSTALL_JOBS, CLI_PROVIDERS, type CliProvider, canGoOn, isNothingInstalled } from './cli-accounts.ts'
import { NextButton } from './next-button.tsx'
import providersHub from './pictures/tarvio-providers-hub.png'
import { StepColumns } from './step-columns.tsx'
import { cliAuthTexts as texts, wizardTexts } from './texts.ts'
import './cli-auth-step.css'

const CLI_DISPLAY: Record<CliProvider, { title: string; subtitle?: string; logo: ReactNode }> = {
  claude: { title: 'Claude', subtitle: 'Claude Code', logo: <ClaudeLogoMark size={22} /> },
  codex: { title: 'ChatGPT', subtitle: 'Codex', logo: <OpenAILogoMark size={22} /> },
  gemini: { title: 'Gemini', logo: <GeminiLogoMark size={22} /> },
  ollama: { title: 'Ollama', logo: <OllamaLogoMark size={22} /> },
}

export function CliAuthStep() {
  const { jobs, completeStep } = useOnboardingController()
  const cliAccounts = useCliAccounts()
  const { accounts, checked, check } = cliAccounts
  const mayGoOn = canGoOn(cliAccounts)
  const goOn = () => completeStep('cli-auth')

  const isInstalled = (provider: CliProvider) =>
    isCompleteBootstrapStatus(jobs[CLI_INSTALL_JOBS[provider]]?.status ?? 'idle')
  const installed = CLI_PROVIDERS.filter(isInstalled).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: programs that have just been installed are looked for.
  useEffect(() => void check(), [check, installed])

  const picture = (
    <img
      className="cli-accounts-picture"
      src={providersHub}
      alt="Tarvio connects to every major AI provider"
      draggable={false}
    />
  )
  return (
    <StepColumns headline={texts.headline} text={texts.text} pictures={picture} picturesFirst>
      <div className="cli-accounts">
        {CLI_PROVIDERS.map((provider) => (
          <CliProviderRow key={provider} provider={provider} />
        ))}
      </div>
      <NextButton disabled={!mayGoOn} onClick={goOn}>
        {wizardTexts.continue}
      </NextButton>
      <p className="cli-accounts-hint">
        {!mayGoOn && texts.connectOne}
        {mayGoOn && isNothingInstalled(accounts) && texts.noneInstalled}
      </p>
      {/* The wizard installs these programs itself, but not everybody has an account for one. */}
      <div className="cli-accounts-none">
        {checked && !mayGoOn && (
          <Button size="large" onClick={goOn}>
            {texts.useKey}
          </Button>
        )}
      </div>
    </StepColumns>
  )
}

function CliProviderRow({ provider }: { provider: CliProvider }) {
  const account = useCliAccounts((state) => state.accounts[provider])
  const connect = useCliAccounts((state) => state.connect)
  const install = useOnboardingController((controller) => controller.jobs[CLI_INSTALL_JOBS[provider]])
  const { title, subtitle, logo } = CLI_DISPLAY[provider]
  const { text, tone, button, percent, canConnect } = describeAccount(account, install)
  return (
    <ConnectionCard
      logo={logo}
      title={title}
      sub={subtitle}
      state={
        <div className="cli-account-state" data-tone={tone} role="status" title={text}>
          <span>{text}</span>
          {percent !== null && <Progress height={2} label={text} value={Math.max(percent, 8) / 100} />}
        </div>
      }
      action={
        <Button
          size="large"
          kind={account.authenticated ? 'secondary' : 'primary'}
          disabled={!canConnect}
          aria-label={`${button} ${title}`}
          onClick={() => connect(provider)}
        >
          {account.busy ? <Spinner size={16} /> : button}
        </Button>
      }
    />
  )
}
