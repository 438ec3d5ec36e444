/** Agents write to each other. Who may write to whom follows from the organisation; a message is a run of its recipient. */
import { oneLine } from '../../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { requireAnswer } from '../../runtime/run/require-answer.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { LoadedAgents } from '../loaded-agents.ts'
import type { AgentWaits } from '../pipeline/agent-waits.ts'
import { wakeChainOf } from '../pipeline/wake-on-completion.ts'
import type { RunJobOptions } from '../queue/run-job.ts'
import { isSameOrg, type TeamDirectory } from './team-directory.ts'

/** A run that so many messages between agents have led to writes no further one. */
export const MAX_CHAIN_DEPTH = 3
/**
 * deliverPeerMessage does not compare the depth with the limit; it only logs it and hands it on
 * with the run.
 */
export const CHAIN_TOO_DEEP = 'Message chain too deep. Summarize what you need and ask your manager to coordinate.'

/**
 * Applies when a message brings no positive timeoutMs: 300,000 ms, told to the sender as 300s.
 */
const REPLY_TIMEOUT_MS = 5 * 60_000
/**
 * In characters. Enough to tell namesakes apart without repeating a role that runs to a whole
 * prompt.
 */
const SHOWN_OF_ROLE = 100

type Dependencies = {
  agents: LoadedAgents
  team: TeamDirectory
  waits: AgentWaits
  executeAgent: (agentId: string, task: string, options: RunJobOptions) => Promise<AgentRunResult>
  log: (message: string) => void
}

type PeerMessage = {
  senderId: string
  recipientName: string
  text: string
  waitForReply: boolean
  /** How many messages between agents have led to this one. */
  chainDepth: number
  timeoutMs?: number
}

export class PeerMessages {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers the reply, or what has become of the message, for the model that has sent it. Rejects when the recipient fails or is stopped. */
  async deliverPeerMessage(message: PeerMessage): Promise<string> {
    // The checks below go from sender to recipient, ambiguity, permission and status. Each failure
    // comes back as a sentence the model can act on, and no run has begun by then.
    const { agents, waits, executeAgent, log } = this.#dependencies
    const { senderId, recipientName, text, waitForReply, chainDepth } = message
    const sender = agents.get(senderId)?.config
    if (!sender) return 'Cannot deliver: sender agent not found.'
    const recipients = this.#findRecipients(sender, recipientName)
    const [recipient, another] = recipients
    if (!recipient) {
      return `Cannot deliver: teammate "${recipientName}" not found. Check the exact name from your team roster.`
    }
    // Asking again with one of these ids succeeds, because #findRecipients tries the text as an id
    // before it compares names.
    if (another) {
      const ids = recipients.map(({ id, role }) => `${id} (${cutText(oneLine(role), SHOWN_OF_ROLE)})`).join(', ')
      return `Cannot deliver: several teammates are called "${recipientName}": ${ids}. Give the id in place of the name.`
    }
    const refusal = this.#findRefusal(sender, recipient, recipientName)
    if (refusal) return refusal
    log(`[peer-msg] ${sender.name} → ${recipient.name} (waitForReply=${waitForReply}, depth=${chainDepth})`)
    // Only these three states refuse the message. A recipient that is already running passes, and
    // so does one that has no status to show.
    const status = agents.get(recipient.id)?.refreshStatus()
    if (status === 'stopped' || status === 'paused' || status === 'failed') {
      return `Cannot deliver: teammate "${recipientName}" is ${status} and cannot be woken by a peer message. Ask the user (or a manager) to resume them first.`
    }

    // Kept as a function so that nothing starts yet: the waiting branch must first get its wait
    // accepted, or a refused sender would still have set the recipient to work.
    const startRun = () =>
      executeAgent(recipient.id, `Peer message from ${sender.name}: ${text}`, {
        source: 'peer_message',
        requestedByAgentId: senderId,
        messageChainDepth: chainDepth,
        ...wakeChainOf(agents.get(senderId)),
      })
    if (!waitForReply) {
      // Not awaited, so the sender goes on at once. Nobody else holds this promise, and without
      // the catch a failed run would be an unhandled rejection.
      startRun().catch((error) =>
        log(`[peer-msg] fire-and-forget run failed for ${recipientName}: ${errorMessage(error)}`),
      )
      return `Message queued for delivery to ${recipientName}.`
    }
    // No function to end the wait means that it was refused, and then the run is never started.
    const endWait = waits.begin(senderId, recipient.id)
    if (!endWait) return waits.describeRefusal(recipient.id)
    try {
      // The await is needed: with a plain return the finally block would end the wait before the
      // reply is there.
      return await this.#waitForReply(startRun(), message)
    } finally {
      // Also reached after a timeout, when the sender no longer waits although the recipient's run
      // goes on.
      endWait()
    }
  }

  async #waitForReply(run: Promise<AgentRunResult>, { recipientName, timeoutMs = 0 }: PeerMessage): Promise<string> {
    // Zero, a negative number and a missing value all fall back to the usual limit.
    const limitMs = timeoutMs > 0 ? timeoutMs : REPLY_TIMEOUT_MS
    // Resolves to null instead of rejecting, so that running out of time can be told from a failed
    // run, whose error passes through the race to the caller.
    const timeout = Promise.withResolvers<null>()
    const timer = setTimeout(() => timeout.resolve(null), limitMs)
    try {
      const result = await Promise.race([run, timeout.promise])
      if (result) return requireAnswer(result).output
    } finally {
      // Otherwise the timer would stay pending for the rest of the limit after a quick reply or a
      // failure.
      clearTimeout(timer)
    }
    // Only a timeout leads here, and the run has not been cancelled. The race already counts as a
    // handler of its rejection, so without this line a late failure would vanish without a trace.
    run.catch((error) =>
      this.#dependencies.log(`[peer-msg] orphaned recipient run failed after timeout: ${errorMessage(error)}`),
    )
    return JSON.stringify({
      ok: false,
      error: 'recipient_timeout',
      // A second one would have the same work done, and paid, twice.
      detail: `Teammate "${recipientName}" did not respond within ${Math.round(limitMs / 1000)}s. Your message is still with them: don't send it again, but ask for the result later.`,
    })
  }

  /** Those whom the sender knows come first, then the others of its organisation. Several only where it knows them all. */
  #findRecipients(sender: AgentConfig, name: string): AgentConfig[] {
    const { agents, team } = this.#dependencies
    // An exact id wins over any name. Unlike names, ids are compared with their case.
    const recipient = agents.get(name.trim())
    if (recipient) return [recipient.config]
    const wanted = name.trim().toLowerCase()
    const namesakes = Array.from(agents, ({ config }) => config).filter(
      (config) => config.name.toLowerCase() === wanted,
    )
    // The scope matters only when a name is shared. With a single namesake this stays empty, known
    // is empty too, and the last lines return that one.
    const colleagues = namesakes.length > 1 ? team.listScopedAgentsFor(sender.id) : []
    // Compares the objects themselves, so both lists must hold the very configs of the loaded
    // agents.
    const known = namesakes.filter((config) => colleagues.includes(config))
    if (known.length > 0) return known
    // Among strangers no ambiguity is reported. Of one namesake abroad and two at home, the first
    // at home is taken.
    const stranger = namesakes.find((config) => isSameOrg(config, sender)) ?? namesakes[0]
    return stranger ? [stranger] : []
  }

  /**
   * Answers null when the message may go out, otherwise the sentence for the sender.
   */
  #findRefusal(sender: AgentConfig, recipient: AgentConfig, name: string): string | null {
    const { team } = this.#dependencies
    if (recipient.id === sender.id) return 'You cannot send a message to yourself.'
    const isInside = isSameOrg(sender, recipient)
    // Between organisations both ends must be CEOs. If the recipient is one, the fault lies with
    // the sender, which decides the reason given below.
    if (!isInside && (sender.agentRole !== 'ceo' || recipient.agentRole !== 'ceo')) {
      const reason = recipient.agentRole === 'ceo' ? 'you are not a CEO' : 'is not a CEO'
      return `Cross-organization messaging is restricted: only CEOs can message agents in another organization. "${name}" is in a different organization and ${reason}.`
    }
    // A sender with a seat in the chart is judged by its scope alone. The department rule below is
    // left for senders without a seat and for two CEOs of different organisations.
    if (isInside && team.getCanonicalAwareness(sender.id)) {
      if (team.listScopedAgentsFor(sender.id).some(({ id }) => id === recipient.id)) return null
      return `Cannot message "${name}" — they are not in your current org-chart communication scope. Use your manager/direct report chain to coordinate across departments or divisions.`
    }
    const [own, other] = [sender, recipient].map(({ departmentId, sectionId }) => departmentId || sectionId)
    // Refuses only if both departments are known and differ and both agents have a parent. From
    // "sales" to "legal", a sender without a parent still gets through.
    if (!own || !other || own === other || !sender.parentAgentId || !recipient.parentAgentId) return null
    return `Cannot message "${name}" — they are in the ${other} department, you are in ${own}. Ask your manager to coordinate cross-department work.`
  }
}
