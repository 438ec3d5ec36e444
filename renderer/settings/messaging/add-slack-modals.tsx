/*
 * Two dialogs set up the one Slack account `slack:default`, either with tokens that the user types
 * or through a sign-in in the browser. Both go the same way: the daemon is started, the account is
 * ensured, the credentials are obtained, and the connector is started last. AddSlackModal hands
 * its steps to useSetupSteps and takes `busy` and `error` from it. AddSlackModalOAuth keeps its
 * own phase and can be started again while it waits, so two refs tell a late answer whether the
 * dialog is still there and whether a newer attempt has begun.
 */
import { useEffect, useRef, useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { Button, Note, SecretField } from '../../kit/index.ts'
import { startDaemon } from './daemon-status.ts'
import { prettyReason } from './messaging-texts.ts'
import { ConnectButtons, SetupDialog, useSetupSteps } from './setup-dialog.tsx'

const BOT_SCOPES = 'app_mentions:read, chat:write, im:history, im:read, im:write, channels:history, groups:history'

/** For the tokens of a Slack app that the user has made. */
export function AddSlackModal({ onClose }: { onClose: () => void }) {
  const [botToken, setBotToken] = useState('')
  const [appToken, setAppToken] = useState('')
  const { busy, error, run } = useSetupSteps(onClose)
  // The steps are awaited one after the other, so one that throws keeps those below it from
  // running: the connector is not started after a failed save.
  const connect = () =>
    run(async () => {
      await startDaemon()
      await tarvioDaemon.ensureSlackAccount()
      await tarvioDaemon.saveSlackTokens(botToken, appToken)
      await tarvioDaemon.startConnector('slack:default')
    })
  // Blanks count as nothing, so '  ' in one field keeps Connect disabled even when the other is
  // filled.
  const isIncomplete = !botToken.trim() || !appToken.trim()
  return (
    <SetupDialog
      title="Add Slack workspace"
      width={520}
      onClose={busy ? undefined : onClose}
      footer={
        <ConnectButtons busy={busy} disabled={isIncomplete} onCancel={onClose} onConnect={() => void connect()} />
      }
    >
      <SlackSteps />
      <SecretField
        autoFocus
        label="Bot User OAuth Token"
        placeholder="xoxb-…"
        value={botToken}
        onChange={(event) => setBotToken(event.target.value)}
      />
      <SecretField
        label="App-Level Token"
        placeholder="xapp-…"
        value={appToken}
        error={error}
        onChange={(event) => setAppToken(event.target.value)}
      />
    </SetupDialog>
  )
}

function SlackSteps() {
  return (
    <ol>
      <li>
        Go to <code>api.slack.com/apps</code> → <b>Create New App</b> → <b>From scratch</b>.
      </li>
      <li>Name it (e.g. "Tarvio"), pick your workspace.</li>
      <li>
        <b>OAuth & Permissions</b> → <b>Bot Token Scopes</b> → add: <code>{BOT_SCOPES}</code>.
      </li>
      <li>
        <b>Install to Workspace</b> → copy the Bot User OAuth Token (<code>xoxb-…</code>).
      </li>
      <li>
        <b>Socket Mode</b> → Enable. Generate App-Level Token with scope <code>connections:write</code> → copy (
        <code>xapp-…</code>).
      </li>
      <li>
        <b>Event Subscriptions</b> → Enable Events → subscribe to:{' '}
        <code>app_mention, message.im, message.channels</code>.
      </li>
      <li>Paste both tokens below.</li>
    </ol>
  )
}

/**
 * Success has no phase of its own, because the dialog closes then.
 */
type Phase = 'idle' | 'waiting' | 'error'

/** The user allows the app in the browser, and the tokens never come to this page. */
export function AddSlackModalOAuth({ onClose, onUseManual }: { onClose: () => void; onUseManual: () => void }) {
  const [phase, setPhase] = useState<Phase>('idle')
  const [error, setError] = useState<string | null>(null)
  const [teamName, setTeamName] = useState<string | null>(null)
  // A ref, not state: `install` goes on long after the render that created it, and would see a
  // state value as it was at that time.
  const isOpen = useRef(true)
  useEffect(() => {
    // Needed although the ref starts as true: React's StrictMode runs effect, cleanup and effect
    // again in development, and without this line the ref would stay false and `install` would
    // drop its result.
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  // Number of the newest attempt. If the first (1) fails after the retry link has begun a second
  // (2), 1 !== 2 and its error is dropped, so the dialog goes on waiting for the second.
  const attempts = useRef(0)
  const isWaiting = phase === 'waiting'

  const install = async () => {
    const attempt = ++attempts.current
    setPhase('waiting')
    setError(null)
    try {
      await startDaemon()
      await tarvioDaemon.ensureSlackAccount()
      const { session } = await tarvioDaemon.slackOAuthStart()
      const result = await tarvioDaemon.pollOAuthResult(session)
      // Comes before the look at the result, so a dialog that has gone neither reports a failure
      // nor starts the connector.
      if (!isOpen.current) return
      if (!result.ok) throw new Error(prettyReason(result.reason))
      // Also the check that the credentials were stored: readTeamName throws otherwise, which is
      // why it must stay ahead of startConnector. The name shows in the waiting note while the
      // connector starts.
      setTeamName(readTeamName(result.data))
      await tarvioDaemon.startConnector('slack:default')
      // Asked again, as the dialog may have gone while the connector was starting.
      if (isOpen.current) onClose()
    } catch (failure) {
      if (!isOpen.current || attempt !== attempts.current) return // the user has tried again meanwhile
      setPhase('error')
      setError(errorMessage(failure))
    }
  }

  return (
    <SetupDialog
      title="Add Slack workspace"
      subtitle="One-click install through Tarvio. Authorize the bot in your browser and we'll wire up the rest."
      width={480}
      onClose={isWaiting ? undefined : onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" busy={isWaiting && 'Waiting…'} onClick={() => void install()}>
            {phase === 'error' ? 'Retry' : 'Add to Slack'}
          </Button>
        </>
      }
    >
      {phase === 'idle' && (
        <Note>
          When you click <b>Add to Slack</b>, we'll open Slack's install page in your browser. After you pick a
          workspace and authorize the bot, this dialog finishes setup automatically.
        </Note>
      )}
      {isWaiting && <Waiting teamName={teamName} onRetry={() => void install()} />}
      {phase === 'error' && error && (
        <Note tone="warn">
          <b>Connection failed</b>
          <br />
          {error}
        </Note>
      )}
      <Button kind="text" disabled={isWaiting} onClick={onUseManual}>
        Have tokens already? Paste them manually →
      </Button>
    </SetupDialog>
  )
}

function Waiting({ teamName, onRetry }: { teamName: string | null; onRetry: () => void }) {
  return (
    <Note>
      <b>Waiting for your browser…</b>
      <br />
      Authorize the bot in the tab that just opened. We'll detect it automatically — no need to copy anything back here.
      {teamName && (
        <>
          {' '}
          Connecting to <b>{teamName}</b>.
        </>
      )}
      <br />
      Browser didn't open?{' '}
      <Button kind="text" onClick={onRetry}>
        Click here to retry.
      </Button>
    </Note>
  )
}

/** Throws when the tokens were not stored. */
function readTeamName(data: unknown): string | null {
  // Null, a string or another odd payload becomes an empty record, so it ends in the general
  // message below and not in a TypeError.
  const fields = isRecord(data) ? data : {}
  const isStored = fields['kind'] === 'slack' && fields['ok'] === true && fields['credentialsStored'] === true
  // A missing name is no failure: null only leaves out the "Connecting to" line.
  if (isStored) return isText(fields['teamName']) ? fields['teamName'] : null
  throw new Error(isText(fields['error']) ? fields['error'] : 'Worker returned an unexpected payload.')
}
