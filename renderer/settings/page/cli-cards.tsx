import { type ReactNode, useEffect, useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import { Button, ConnectionCard, StatusDot } from '../../kit/index.ts'
import { ClaudeLogoMark, GeminiLogoMark, OpenAILogoMark } from '../../logos/index.ts'
import type { CliProvider } from '../../onboarding/cli-accounts.ts'
import { useCliAccounts } from '../../stores.ts'
import { GeminiSetupModal } from '../gemini-setup/index.ts'

type CliCardProps = {
  provider: CliProvider
  logo: ReactNode
  title: string
  sub?: string
  /** Which plan answers. */
  caption: string
  installPage: string
  /** Takes the place of signing in again. */
  onReconnect?: () => void
  onSignedIn?: () => void
}

/** The coding CLIs of this computer, whose plans the user's chats and agents can run on. */
export function CliCards() {
  const [isSetupOpen, setSetupOpen] = useState(false)
  const check = useCliAccounts((state) => state.check)
  useEffect(() => void check(), [check])
  const openSetup = () => setSetupOpen(true)
  return (
    <>
      <CliCard
        provider="claude"
        logo={<ClaudeLogoMark size={22} />}
        title="Claude"
        sub="Claude Code"
        caption="Uses your Claude plan or Console quota."
        installPage="https://docs.claude.com/en/docs/claude-code/overview"
      />
      <CliCard
        provider="codex"
        logo={<OpenAILogoMark size={22} />}
        title="ChatGPT"
        sub="Codex"
        caption="Uses your ChatGPT plan quota in Codex."
        installPage="https://developers.openai.com/codex/cli"
      />
      <CliCard
        provider="gemini"
        logo={<GeminiLogoMark size={22} />}
        title="Gemini"
        caption="Uses your Google account through Gemini CLI OAuth."
        installPage="https://github.com/google-gemini/gemini-cli"
        onReconnect={openSetup}
        onSignedIn={openSetup}
      />
      <GeminiSetupModal open={isSetupOpen} onClose={() => setSetupOpen(false)} />
    </>
  )
}

function CliCard(props: CliCardProps) {
  const { provider, logo, title, sub, caption, installPage, onReconnect, onSignedIn } = props
  const { installed, authenticated, busy, error } = useCliAccounts((state) => state.accounts[provider])
  const isConnected = installed === true && authenticated === true
  const isChecking = installed === undefined
  const act = async () => {
    const { check, connect } = useCliAccounts.getState()
    if (isConnected) return onReconnect ? onReconnect() : connect(provider)
    await check()
    const found = useCliAccounts.getState().accounts[provider]
    if (!found.installed) return void settle(tarvio.openExternal(installPage))
    if (found.authenticated) return
    await connect(provider)
    if (useCliAccounts.getState().accounts[provider].authenticated) onSignedIn?.()
  }
  const state = isChecking
    ? 'Checking…'
    : busy
      ? 'Authenticating…'
      : (error ?? (isConnected ? 'Connected' : 'Not connected'))
  return (
    <ConnectionCard
      logo={logo}
      title={title}
      sub={sub}
      state={
        <span role="status">
          <StatusDot state={isConnected ? 'complete' : 'idle'} /> {state}
        </span>
      }
      caption={isConnected && caption}
      action={
        <Button
          size="large"
          kind={isConnected ? 'secondary' : 'primary'}
          disabled={isChecking}
          busy={busy && '…'}
          onClick={() => void act()}
        >
          {isConnected ? 'Reconnect' : installed ? 'Log in' : 'Install'}
        </Button>
      }
    />
  )
}
