/** The user's answers to work that waits for a reviewer, given in the reviewer's place. */
import { create } from 'zustand'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { DeliveriesBridge } from '../../../window-bridge/deliveries-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'

const METHODS = {
  approve: { name: 'reviewDeliveryApprove', failure: 'Approve failed' },
  passThrough: { name: 'reviewDeliveryPassThrough', failure: 'Pass-through failed' },
  reject: { name: 'reviewDeliveryReject', failure: 'Reject failed' },
} as const
export type ReviewAnswer = keyof typeof METHODS

type State = {
  /** The delivery beside which the user says what is to be mended. */
  rejectingId: string | null
  feedback: string
  /** What the main process is being told, by delivery. */
  answering: Readonly<Record<string, ReviewAnswer>>
  errors: Readonly<Record<string, string>>
}

type Actions = {
  answer(delivery: DeliveryRecord, answer: ReviewAnswer): Promise<void>
  startRejecting(id: string): void
  setFeedback(feedback: string): void
  stopRejecting(): void
}

type Dependencies = {
  bridge: Pick<DeliveriesBridge, (typeof METHODS)[ReviewAnswer]['name']>
  /** What the user has begun to write, by delivery. It outlives the visit: whoever writes looks at other things, too. */
  drafts: Map<string, string>
  /** Resolves when the list is that of after the answer. */
  reload: () => Promise<void>
}

export type ReviewAnswers = ReturnType<typeof createReviewAnswers>

export function createReviewAnswers({ bridge, drafts, reload }: Dependencies) {
  return create<State & Actions>((set, get) => {
    const tell = (id: string, error: string) => set({ errors: { ...get().errors, [id]: error } })

    /** Answers why it failed, or nothing. */
    async function send({ id, currentReviewerAgentId: actorAgentId }: DeliveryRecord, answer: ReviewAnswer) {
      const feedback = get().feedback.trim()
      if (!actorAgentId) return 'No reviewer assigned to this submission.'
      if (answer === 'reject' && !feedback) return 'Feedback is required when rejecting a submission.'
      const { name, failure } = METHODS[answer]
      const review = { deliveryId: id, actorAgentId, ...(answer === 'reject' && { feedback }) }
      const reply = await settle(bridge[name](review))
      if (!reply.ok) return reply.error || failure
      return reply.value.ok ? '' : reply.value.error || failure
    }

    return {
      rejectingId: null,
      feedback: '',
      answering: {},
      errors: {},
      async answer(delivery, answer) {
        const { id } = delivery
        if (get().answering[id]) return
        set({ answering: { ...get().answering, [id]: answer } })
        tell(id, '')
        const error = await send(delivery, answer)
        if (error) tell(id, error)
        else {
          drafts.delete(id)
          if (answer === 'reject' && get().rejectingId === id) set({ rejectingId: null, feedback: '' })
          await reload()
        }
        const { [id]: _, ...answering } = get().answering
        set({ answering })
      },
      startRejecting(id) {
        set({ rejectingId: id, feedback: drafts.get(id) ?? '' })
        tell(id, '')
      },
      setFeedback(feedback) {
        const { rejectingId } = get()
        if (rejectingId) drafts.set(rejectingId, feedback)
        set({ feedback })
      },
      stopRejecting() {
        const { rejectingId } = get()
        set({ rejectingId: null, feedback: '' })
        if (!rejectingId) return
        drafts.delete(rejectingId)
        tell(rejectingId, '')
      },
    }
  })
}
