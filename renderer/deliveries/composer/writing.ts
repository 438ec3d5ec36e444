/** What the user writes to agents from the inbox, one message at a time. */
import { create } from 'zustand'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { DeliveriesBridge } from '../../../window-bridge/deliveries-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import type { Inbox } from '../inbox.ts'
import { stripThreadPrefix } from '../threads/delivery-threads.ts'
import { type ComposerPrefill, createDeliveryDraft, type DeliveryDraft, makeDraftId } from './delivery-draft.ts'

type Writing = {
  composer: DeliveryDraft | null
  compose(): void
  reply(delivery: DeliveryRecord): void
  /** With copies of what is attached to it, as far as these could be made. */
  forward(delivery: DeliveryRecord): Promise<void>
  closeComposer(): void
}

type Dependencies = { bridge: DeliveriesBridge; inbox: Inbox; now: () => number }

export function createWriting({ bridge, inbox, now }: Dependencies) {
  return create<Writing>((set, get) => {
    /** Could not be sent while the user was writing the next one. */
    const unsent: DeliveryDraft[] = []
    const closeComposer = () => set({ composer: unsent.shift() ?? null })

    function openComposer(prefill?: ComposerPrefill) {
      const onSent = (id: string) => {
        if (get().composer === composer) closeComposer()
        inbox.getState().markRead({ id, read: false }) // the user knows what they have written
        void inbox.getState().refresh()
      }
      // It may have been closed on the way, and what was written must not be lost.
      const onFailed = () => {
        if (get().composer === null) set({ composer })
        else if (get().composer !== composer) unsent.push(composer)
      }
      const composer = createDeliveryDraft({ bridge, now, onSent, onFailed }, prefill)
      set({ composer })
    }

    return {
      composer: null,
      compose: () => openComposer(),
      reply(delivery) {
        const { id, agentId, agentName, title, threadId } = delivery
        inbox.getState().markRead(delivery)
        openComposer({
          mode: 'reply',
          title: stripThreadPrefix(title, 'reply'),
          to: { id: agentId, name: agentName },
          parentDeliveryId: id,
          threadId: threadId || id,
        })
      },
      async forward(delivery) {
        const { id, title, attachments } = delivery
        inbox.getState().markRead(delivery)
        const draftId = makeDraftId()
        const copying = attachments?.length && bridge.cloneAttachmentsForForward({ sourceDeliveryId: id, draftId })
        const copies = copying ? await settle(copying) : undefined
        if (get().composer) return // the user did not wait, and is writing something else
        openComposer({
          mode: 'forward',
          title: stripThreadPrefix(title, 'forward'),
          parentDeliveryId: id,
          draftId,
          ...(copies?.ok && copies.value.ok && { initialAttachments: copies.value.attachments }),
        })
      },
      closeComposer,
    }
  })
}
