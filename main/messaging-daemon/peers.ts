/**
 * Who may command this computer. A person or a group is let in by a code that the bot sends them and that the user types into
 * the app, and by nothing else.
 */
import { createHmac, randomInt } from 'node:crypto'
import type { DaemonPeer } from '../../window-bridge/messaging-daemon.ts'
import type { Result } from '../../window-bridge/result.ts'
import type {
  ExternalChannelAccount,
  ExternalChannelPeer,
  ExternalChannelStore,
} from '../channels/external/external-channel-store.ts'
import type { InboundMessage } from './connector.ts'

const CODE_LIFETIME_MS = 3_600_000
/** Anybody can write to a bot. */
const MAX_PENDING_PEERS = 100

type Dependencies = {
  store: ExternalChannelStore
  /** The six digits themselves are not stored. */
  secret: string
  now: () => number
}

export type Applicant = { peerId: string; isGroup: boolean; name: string | null }

/** An invitation is to be sent to the applicant. */
export type Admission = { isAdmitted: boolean; invitation?: { applicant: Applicant; code: string } }
const IGNORED: Admission = { isAdmitted: false }

export class Peers {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  admit(account: ExternalChannelAccount, { person, group, workspaceId }: InboundMessage): Admission {
    if (group && !group.isMentioned && account.requireMention) return IGNORED
    if (workspaceId && this.#stateOf(account.id, `workspace:${workspaceId}`) === 'blocked') return IGNORED
    if (this.#stateOf(account.id, person.id) !== 'paired') {
      return this.#apply(account.id, { peerId: person.id, isGroup: false, name: person.name })
    }
    if (!group || account.groupPolicy === 'open' || this.#stateOf(account.id, group.id) === 'paired') {
      return { isAdmitted: true }
    }
    return this.#apply(account.id, { peerId: group.id, isGroup: true, name: group.name })
  }

  /** Asked again before each step: the user may have blocked somebody since they wrote. */
  mayTalk(accountId: string, personId: string, threadKey: string): boolean {
    const { store } = this.#dependencies
    if (this.#stateOf(accountId, personId) !== 'paired' || this.#isWorkspaceBlocked(accountId)) return false
    const place = threadKey.split(':', 1)[0]!
    const state = this.#stateOf(accountId, place)
    if (place !== personId && state === undefined) return store.getAccount(accountId)?.groupPolicy === 'open'
    return state === 'paired'
  }

  /** The message with the code did not arrive, so the next message brings another one. */
  withdrawCode(accountId: string, peerId: string): void {
    const peer = this.#dependencies.store.getPeer(`${accountId}:${peerId}`)
    if (peer?.pairingState === 'pending') this.#setPending(peer)
  }

  verify(id: string, code: string): Result {
    const { store, now } = this.#dependencies
    const refuse = (error: string): Result => ({ ok: false, error })
    const peer = store.getPeer(id)
    if (!peer) return refuse('peer-not-found')
    if (peer.pairingState === 'blocked') return refuse('peer-blocked')
    if (peer.pairingState === 'paired') return { ok: true }
    if (!peer.pairingCodeHash) return refuse('no-code-issued')
    if ((peer.pairingExpiresAt ?? 0) <= now()) return refuse('code-expired')
    if (peer.pairingCodeHash !== this.#hash(id, code.trim())) return refuse('wrong-code')
    store.markPaired(id)
    return { ok: true }
  }

  /** Takes back a block. Whoever was never paired still has to bring a code. */
  unblock(id: string): void {
    const { store } = this.#dependencies
    const peer = store.getPeer(id)
    if (peer?.pairingState !== 'blocked') return
    if (peer.pairedAt) store.markPaired(id)
    else this.#setPending(peer)
  }

  block(id: string): void {
    this.#dependencies.store.markBlocked(id)
  }

  forget(id: string): void {
    this.#dependencies.store.deletePeer(id)
  }

  list(): DaemonPeer[] {
    return this.#dependencies.store.listAllPeers().map(({ pairingCodeHash: _, ...peer }) => peer)
  }

  #stateOf(accountId: string, peerId: string) {
    return this.#dependencies.store.getPeer(`${accountId}:${peerId}`)?.pairingState
  }

  /** An account belongs to one workspace at a time, the one that was connected last. */
  #isWorkspaceBlocked(accountId: string): boolean {
    const workspaces = this.#dependencies.store
      .listAllPeers()
      .filter(({ id }) => id.startsWith(`${accountId}:workspace:`))
    return workspaces[0]?.pairingState === 'blocked'
  }

  #apply(accountId: string, applicant: Applicant): Admission {
    const { store, now } = this.#dependencies
    const id = `${accountId}:${applicant.peerId}`
    const known = store.getPeer(id)
    if (known?.pairingState === 'blocked') return IGNORED
    if (known?.pairingCodeHash && (known.pairingExpiresAt ?? 0) > now()) return IGNORED // they have a code
    if (!known) this.#makeRoom(accountId)
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    store.upsertPeer({
      id,
      accountId,
      peerId: applicant.peerId,
      isGroup: applicant.isGroup,
      displayName: applicant.name,
      pairingState: 'pending',
      pairingCodeHash: this.#hash(id, code),
      pairingExpiresAt: now() + CODE_LIFETIME_MS,
      pairedAt: null,
    })
    return { isAdmitted: false, invitation: { applicant, code } }
  }

  #makeRoom(accountId: string) {
    const { store } = this.#dependencies
    const byExpiry = (peer: ExternalChannelPeer) => peer.pairingExpiresAt ?? 0
    const pending = store.listPendingPeers(accountId).sort((one, other) => byExpiry(one) - byExpiry(other))
    for (const { id } of pending.slice(0, Math.max(0, pending.length - MAX_PENDING_PEERS + 1))) store.deletePeer(id)
  }

  #setPending(peer: ExternalChannelPeer) {
    const none = { pairingCodeHash: null, pairingExpiresAt: null, pairedAt: null }
    this.#dependencies.store.upsertPeer({ ...peer, ...none, pairingState: 'pending' })
  }

  #hash(id: string, code: string): string {
    return createHmac('sha256', this.#dependencies.secret).update(`${id} ${code}`).digest('hex')
  }
}
