import type { BridgeTransport } from './bridge-transport.ts'

export type DeliveriesBridge = ReturnType<typeof createDeliveriesBridge>

export function createDeliveriesBridge({ request, subscription }: BridgeTransport) {
  return {
    listDeliveries: request('dori:list-deliveries', 1),
    archiveDelivery: request('dori:archive-delivery', 1),
    unarchiveDelivery: request('dori:unarchive-delivery', 1),
    starDelivery: request('dori:star-delivery', 2),
    markDeliveryRead: request('dori:mark-delivery-read', 1),
    markAllDeliveriesReadForAgent: request('dori:mark-all-deliveries-read-for-agent', 1),
    dismissDelivery: request('dori:dismiss-delivery', 1),
    markDeliveryAgentRead: request('dori:mark-delivery-agent-read', 1),
    deleteDelivery: request('dori:delete-delivery', 1),
    archiveDeliveriesBulk: request('dori:archive-deliveries-bulk', 1),
    unarchiveDeliveriesBulk: request('dori:unarchive-deliveries-bulk', 1),
    reviewDeliveryApprove: request('dori:review-delivery-approve', 1),
    reviewDeliveryReject: request('dori:review-delivery-reject', 1),
    reviewDeliveryPassThrough: request('dori:review-delivery-pass-through', 1),
    listPendingReviews: request('dori:list-pending-reviews', 1),
    listSubscriptions: request('dori:subscriptions:list', 1),
    cancelSubscription: request('dori:subscriptions:cancel', 1),
    addDeliveryAttachment: request('dori:delivery-attach-add', 2),
    removeDeliveryAttachment: request('dori:delivery-attach-remove', 2),
    listDeliveryAttachments: request('dori:delivery-attach-list-for', 1),
    readDeliveryAttachment: request('dori:delivery-attach-read', 2),
    saveDeliveryAttachmentAs: request('dori:delivery-attach-save-as', 3),
    getDeliveryAttachmentThumbnail: request('dori:delivery-attach-thumbnail', 2),
    pickAttachmentFiles: request('dori:delivery-compose-pick-files', 0),
    sendComposedDelivery: request('dori:delivery-compose-send', 1),
    listDeliveriesInThread: request('dori:delivery-list-thread', 1),
    dismissDeliveriesByThread: request('dori:dismiss-deliveries-by-thread', 1),
    cloneAttachmentsForForward: request('dori:delivery-attach-clone-from', 1),

    onDeliveryReadStateChanged: subscription('dori:delivery-read-state-changed'),
  }
}
