/*
 * The polled daemon status feeds the service cards: the panel looks up an account for each
 * service, and its card shows the state and offers Connect, Reconnect or a menu. A card either
 * calls the daemon itself or asks the panel through `onConnect` for a setup dialog. `setup` names
 * the dialog that is open, so there is one at most. Closing a dialog, reconnecting and a
 * successful disconnection each end with `refresh`, so the cards need not wait for the next poll.
 * PeersPanel gets nothing from here and polls on its own.
 */
import { useCallback, useEffect, useState } from 'react'
import type { DaemonAccountState } from '../../../window-bridge/messaging-daemon.ts'
import { settle } from '../../../window-bridge/result.ts'
import {
  Button,
  ConfirmDialog,
  ConnectionCard,
  IconButton,
  icons,
  Menu,
  MenuRow,
  OneLine,
  StatusDot,
  usePopUp,
} from '../../kit/index.ts'
import { AddSlackModal, AddSlackModalOAuth } from './add-slack-modals.tsx'
import { AddTelegramModal } from './add-telegram-modal.tsx'
import { AddWhatsAppModal } from './add-whatsapp-modal.tsx'
import { BrainBridgeCard, ReconnectAllRow, ServiceStatusCard } from './bridge-status-cards.tsx'
import { accountsOf, useDaemonStatus } from './daemon-status.ts'
import {
  describeProgress,
  describeState,
  isOnline,
  type MessagingService,
  mustPairAgain,
  SERVICE_NAMES,
} from './messaging-texts.ts'
import { PeersPanel } from './peers-panel.tsx'
import { ServiceLogo } from './service-logo.tsx'

const COUNTDOWN_TICK_MS = 1_000
const SYNCED_TICK_MS = 5_000

const SERVICES: { service: MessagingService; description: string }[] = [
  {
    service: 'telegram',
    description:
      'Message your Tarvio brain from Telegram. Full tools, agents, memory, and Connected apps available — same as the desktop chat.',
  },
  {
    service: 'whatsapp',
    description: 'Message your Tarvio brain from WhatsApp. Pair via QR code, then chat with full tool access.',
  },
  {
    service: 'slack',
    description:
      'Message your Tarvio brain from Slack. @-mention the bot in any channel or DM it directly. Full tools, agents, memory.',
  },
]

/**
 * The services through which the user reaches Tarvio, and the people who write there. With `hideBridgeStatus`, something else
 * beside the panel tells whether they reach it at all.
 */
export function ConnectionsPanel({ hideBridgeStatus = false }: { hideBridgeStatus?: boolean }) {
  const { status, refresh } = useDaemonStatus()
  // Empty while the daemon is not known to run, so each card then offers Connect and the row to
  // reconnect all is left out.
  const accounts = accountsOf(status)
  const isRunning = status?.daemon === 'ok'
  // 'slack-tokens' is no service but the second Slack dialog, reached from the sign-in dialog.
  const [setup, setSetup] = useState<MessagingService | 'slack-tokens' | null>(null)
  // Memoised because AddWhatsAppModal has it among its effect's dependencies: an inline function
  // would restart the pairing whenever a poll renders the panel. It runs on cancel too, as a
  // dialog given up may already have changed an account.
  const close = useCallback(() => {
    setSetup(null)
    void refresh()
  }, [refresh])
  return (
    <>
      {!hideBridgeStatus && (
        <>
          <ServiceStatusCard installed={isRunning} />
          {isRunning && <BrainBridgeCard />}
          {accounts.length > 0 && <ReconnectAllRow />}
        </>
      )}
      {SERVICES.map(({ service, description }) => (
        <BridgeAppCard
          key={service}
          service={service}
          description={description}
          account={accounts.find(({ connector }) => connector === service)}
          onConnect={() => setSetup(service)}
          refresh={refresh}
        />
      ))}
      <PeersPanel />
      {setup === 'telegram' && <AddTelegramModal onClose={close} />}
      {setup === 'whatsapp' && <AddWhatsAppModal onClose={close} />}
      {setup === 'slack' && <AddSlackModalOAuth onClose={close} onUseManual={() => setSetup('slack-tokens')} />}
      {setup === 'slack-tokens' && <AddSlackModal onClose={close} />}
    </>
  )
}

type BridgeAppCardProps = {
  service: MessagingService
  description: string
  account: DaemonAccountState | undefined
  onConnect: () => void
  refresh: () => Promise<void>
}

function BridgeAppCard({ service, description, account, onConnect, refresh }: BridgeAppCardProps) {
  const [busy, setBusy] = useState(false)
  const now = useClock(account)
  const connect = async () => {
    // A dialog is needed without an account or when the old pairing is no use. A Slack account
    // that once worked and now has the error 'Slack refused' is reconnected directly, while one
    // without `lastSuccessAt` opens the dialog, though its button says Reconnect.
    if (!account || mustPairAgain(account)) return onConnect()
    setBusy(true)
    await settle(tarvioDaemon.reconnectConnector(account.id)) // the card shows what becomes of it
    // Awaited before `busy` ends, so the button doesn't come back over the old state.
    await refresh()
    setBusy(false)
  }
  const state = account && describeState(account)
  const progress = account && describeProgress(account, now)
  return (
    <ConnectionCard
      logo={<ServiceLogo service={service} />}
      title={SERVICE_NAMES[service]}
      state={
        state && (
          <span role="status" title={account.lastError ?? undefined}>
            <StatusDot state={state.dot} /> {state.text}
          </span>
        )
      }
      caption={progress && <OneLine>{progress}</OneLine>}
      action={
        account && isOnline(account) ? (
          <ConnectorMenu account={account} refresh={refresh} />
        ) : (
          <Button size="large" kind="primary" busy={busy && 'Connecting…'} onClick={() => void connect()}>
            {account ? 'Reconnect' : 'Connect'}
          </Button>
        )
      }
    >
      {description}
    </ConnectionCard>
  )
}

/** Goes only while a card counts seconds. */
function useClock(account: DaemonAccountState | undefined): number {
  // Passed uncalled, so React reads the clock for the first render only.
  const [now, setNow] = useState(Date.now)
  const online = isOnline(account)
  // A missing retry time counts as 0 and so is never ahead. With a retry at 4 200, this holds
  // while `now` is 4 199 or less; the tick that passes it makes `tickMs` null, and the timer ends.
  const isCounting = !online && (account?.nextRetryAt ?? 0) > now
  const isSynced = online && typeof account?.lastSuccessAt === 'number'
  const tickMs = isCounting ? COUNTDOWN_TICK_MS : isSynced ? SYNCED_TICK_MS : null
  useEffect(() => {
    if (!tickMs) return
    // `now` may be old after a time without a timer, and the countdown would show too many seconds
    // until the first tick.
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), tickMs)
    // Only a change of rhythm replaces the timer; a poll that leaves `tickMs` the same lets it run
    // on.
    return () => clearInterval(timer)
  }, [tickMs])
  return now
}

function ConnectorMenu({ account, refresh }: { account: DaemonAccountState; refresh: () => Promise<void> }) {
  const { trigger, popUp } = usePopUp()
  const [isAsking, setAsking] = useState(false)
  const [busy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  // Clears the last failure on opening and on closing, so the next question doesn't begin with an
  // old refusal.
  const ask = (isAsking: boolean) => {
    setFailure(null)
    setAsking(isAsking)
  }
  const disconnect = async () => {
    setBusy(true)
    const call = await settle(tarvioDaemon.stopConnector(account.id))
    // A failure can sit in two places: the call itself did not come through, or it did and the
    // daemon answered no. Both have `ok` and `error`, so one check serves for both.
    const answer = call.ok ? call.value : call
    setBusy(false)
    // The dialog stays open with the reason, and the user can confirm again or cancel.
    if (!answer.ok) return setFailure(`The bot was not disconnected: ${answer.error}`)
    // Closed before the refresh, because the new status takes the account offline and the card
    // then shows a button in place of this menu.
    ask(false)
    await refresh()
  }
  return (
    <>
      <IconButton {...trigger} place="row" weight="bold" icon={icons.moreVertical} label="More actions" />
      <Menu {...popUp} label="More actions" width={280} place={{ side: 'below', align: 'end', gap: 4 }}>
        <MenuRow
          danger
          label="Disconnect bot"
          hint="Stop the bot from receiving messages. Pairings stay; you can reconnect anytime."
          onChoose={() => ask(true)}
        />
      </Menu>
      <ConfirmDialog
        open={isAsking}
        title="Disconnect this bot?"
        verb="Disconnect"
        busy={busy && '…'}
        onCancel={() => ask(false)}
        onConfirm={() => void disconnect()}
      >
        The bot will stop receiving phone messages until you reconnect. Your paired peers stay saved — they'll work
        again as soon as you reconnect.
        {failure && <p role="alert">{failure}</p>}
      </ConfirmDialog>
    </>
  )
}
