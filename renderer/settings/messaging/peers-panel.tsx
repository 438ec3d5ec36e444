/*
 * The panel polls the people who wrote to the bots and gives each a row with the actions that fit
 * the pairing state. Rows never call the daemon: they hand an action or a code up to the panel,
 * where `during` makes the call, reads the list anew and returns the outcome. An action that fails
 * shows in the panel's note, a refused code at the field where it was typed. Blocking and
 * forgetting are confirmed in a dialog first.
 */
import { useState } from 'react'
import type { DaemonPeer } from '../../../window-bridge/messaging-daemon.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import {
  Button,
  ConfirmDialog,
  ConnectionCard,
  EmptyState,
  Field,
  IconButton,
  icons,
  Menu,
  MenuRow,
  Note,
  StatusDot,
  usePopUp,
} from '../../kit/index.ts'
import { humanizeVerifyError, PEER_STATES } from './messaging-texts.ts'
import { ServiceLogo, serviceOf } from './service-logo.tsx'
import { usePolled } from './use-polled.ts'

const PEERS_INTERVAL_MS = 4_000
const CODE_LENGTH = 6

/**
 * The user's words for it; `act` maps them to the daemon's methods.
 */
type Action = 'unblock' | 'block' | 'forget'

/** Who has written to the user's bots, and who of them may talk to Tarvio. */
export function PeersPanel() {
  /** Those known last, or a reading that fails would take away the code that is being typed. */
  const [peers, setPeers] = useState<DaemonPeer[]>([])
  // The list is stored inside the polled function, so `answer` serves only to tell whether a
  // reading has come and whether it failed.
  const { answer, refresh } = usePolled(() => tarvioDaemon.peersList().then(setPeers), PEERS_INTERVAL_MS)
  const [busyId, setBusyId] = useState<string | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  // A failed action goes before a failed reading, and stays until the next action or code is sent.
  const error = failure ?? (answer?.ok === false ? answer.error : null)

  // The list is read before the row is released, so its buttons come back with the new state. The
  // comma in `<Value,>` keeps the parser from taking it for a JSX tag.
  const during = async <Value,>(peerId: string, work: () => Promise<Value>) => {
    setBusyId(peerId)
    setFailure(null)
    const outcome = await settle(work())
    await refresh()
    setBusyId(null)
    return outcome
  }
  const act = async ({ id }: DaemonPeer, action: Action) => {
    // Unblocking is an approval, so the peer needs no new code. `as const` keeps the names
    // literal, so that they can index the daemon.
    const calls = { unblock: 'approvePairing', block: 'blockPairing', forget: 'forgetPeer' } as const
    const outcome = await during(id, () => tarvioDaemon[calls[action]](id))
    if (!outcome.ok) setFailure(outcome.error)
  }
  /** Answers why the code was refused. */
  const verify = async ({ id }: DaemonPeer, code: string) => {
    const outcome = await during(id, () => tarvioDaemon.verifyPairingCode(id, code))
    // First a call that failed, then a code that was refused. An empty error becomes 'unknown
    // error', because CodeForm would take an empty text for success.
    if (!outcome.ok) return outcome.error
    return outcome.value.ok ? null : outcome.value.error || 'unknown error'
  }
  return (
    <div className="messaging-peers">
      <h4>Pairings</h4>
      <p>
        People who have messaged your bot. Pending = waiting for code. Paired = can talk to your full brain. Block to
        deny, Forget to reset and re-pair.
      </p>
      {error && <Note tone="warn">{error}</Note>}
      {answer && peers.length === 0 && !error && (
        <EmptyState
          icon={icons.mail}
          title="No paired peers yet"
          hint="Open Telegram or WhatsApp on your phone, send any message to your bot, and a pairing row will appear here. Type the 6-digit code your bot sends back into the row to pair."
        />
      )}
      {peers.map((peer) => (
        <PeerRow
          key={peer.id}
          peer={peer}
          busy={busyId === peer.id}
          onAct={(action) => act(peer, action)}
          onVerify={(code) => verify(peer, code)}
        />
      ))}
    </div>
  )
}

type PeerRowProps = {
  peer: DaemonPeer
  busy: boolean
  onAct: (action: Action) => Promise<void>
  /**
   * Resolves to null when the code was accepted, otherwise to the reason.
   */
  onVerify: (code: string) => Promise<string | null>
}

function PeerRow({ peer, busy, onAct, onVerify }: PeerRowProps) {
  // A peer without a state counts as pending and so gets the code form.
  const state = peer.pairingState ?? 'pending'
  // May find no service, and then the dot stands alone.
  const service = serviceOf(peer.accountId)
  const { text, dot } = PEER_STATES[state]
  return (
    <ConnectionCard
      logo={
        <>
          {service && <ServiceLogo service={service} />}
          <StatusDot state={dot} size={8} onPicture />
        </>
      }
      title={nameOf(peer)}
      {...(peer.isGroup && { sub: 'group' })}
      state={`${text} · ${peer.accountId}`}
      action={
        <div className="messaging-actions">
          {state === 'blocked' && (
            <Button disabled={busy} onClick={() => void onAct('unblock')}>
              Unblock
            </Button>
          )}
          <PeerMenu peer={peer} busy={busy} onAct={onAct} />
        </div>
      }
    >
      {state === 'pending' && <CodeForm busy={busy} onVerify={onVerify} />}
    </ConnectionCard>
  )
}

function CodeForm({ busy, onVerify }: Pick<PeerRowProps, 'busy' | 'onVerify'>) {
  const [code, setCode] = useState('')
  const [error, setError] = useState<string | null>(null)
  const submit = async () => {
    // Enter comes here without the button's check of the length, so an empty code and a second
    // submission during a call are stopped here.
    if (!code || busy) return
    setError(null)
    // A rejection becomes text as well and is shown like a refusal. 'wrong-code' turns into its
    // sentence, and a reason without one is shown as it came.
    const refusal = await onVerify(code).catch(errorMessage)
    if (refusal) setError(humanizeVerifyError(refusal))
    else setCode('')
  }
  return (
    <div className="messaging-code">
      <Field
        label="Pairing code"
        hint="Enter the 6-digit code your bot sent to this peer (also visible in the user's chat with the bot)."
        error={error}
        inputMode="numeric"
        autoComplete="off"
        placeholder="123456"
        disabled={busy}
        value={code}
        onChange={(event) => {
          // A pasted '12-34 5678' becomes '12345678' and then '123456', so separators do no harm
          // and digits past the sixth are cut off.
          setCode(event.target.value.replace(/\D/g, '').slice(0, CODE_LENGTH))
          // The old refusal does not apply to a code that has been changed.
          setError(null)
        }}
        onKeyDown={(event) => {
          if (event.key === 'Enter') void submit() // also a short code, and the answer says what is wrong
        }}
      />
      <Button kind="primary" disabled={busy || code.length !== CODE_LENGTH} onClick={() => void submit()}>
        Verify & Pair
      </Button>
    </div>
  )
}

/**
 * The actions that need a confirmation; unblocking is not among them and runs at once.
 */
const QUESTIONS = {
  block: { verb: 'Block', detail: 'Their messages will be silently dropped until you unblock them.' },
  forget: { verb: 'Forget', detail: "On their next message, they'll get a fresh pair-code prompt." },
} as const

function PeerMenu({ peer, busy, onAct }: Pick<PeerRowProps, 'peer' | 'busy' | 'onAct'>) {
  const { trigger, popUp } = usePopUp()
  // The action whose question is open, or null for none.
  const [asked, setAsked] = useState<keyof typeof QUESTIONS | null>(null)
  const isPaired = peer.pairingState === 'paired'
  // The dialog is rendered even while closed and needs texts then too, so 'block' fills in when
  // nothing is asked.
  const question = QUESTIONS[asked ?? 'block']
  // Confirming keeps the dialog open and busy until `onAct` is done, then closes it, also when the
  // daemon refused: `act` puts the reason into the panel's note. `asked!` holds because only an
  // open dialog can be confirmed.
  return (
    <>
      <IconButton
        {...trigger}
        place="row"
        weight="bold"
        icon={icons.moreVertical}
        label="More actions"
        disabled={busy}
      />
      <Menu {...popUp} label="More actions" width={300} place={{ side: 'below', align: 'end', gap: 4 }}>
        {peer.pairingState !== 'blocked' && (
          <MenuRow
            danger
            label="Block this peer"
            hint="They won't be able to chat with your brain."
            onChoose={() => setAsked('block')}
          />
        )}
        <MenuRow
          danger
          label={isPaired ? 'Forget — reset pairing' : 'Forget peer'}
          hint={
            isPaired
              ? 'They’ll need to redo the pairing flow on their next message.'
              : 'Remove this peer entry. Re-pairing required for any future message.'
          }
          onChoose={() => setAsked('forget')}
        />
      </Menu>
      <ConfirmDialog
        open={asked !== null}
        title={`${question.verb} ${nameOf(peer)}?`}
        verb={question.verb}
        busy={busy && '…'}
        onCancel={() => setAsked(null)}
        onConfirm={() => void onAct(asked!).then(() => setAsked(null))}
      >
        {question.detail}
      </ConfirmDialog>
    </>
  )
}

function nameOf({ displayName, peerId }: DaemonPeer): string {
  return displayName ?? peerId
}
