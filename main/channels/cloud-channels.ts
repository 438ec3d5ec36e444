/** Brings a channel that the user has made, renamed or deleted on another device into this one. */
import { type Channel, USER_MEMBER_ID } from '../../window-bridge/channels.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'
import type { ChannelStore } from './channel-store.ts'

const CHAT_ID = /^channel:([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/

/** Answers the channel as it is now, or null when nothing is to be shown anew. */
export function applyChannelFromCloud(channelStore: ChannelStore, row: unknown): Channel | null {
  const id = isRecord(row) && isText(row.chat_id) && CHAT_ID.exec(row.chat_id)?.[1]
  if (!id) return null
  const known = channelStore.getChannel(id)
  if (row.deleted_at != null) {
    // Messages stay on their device. Where it was deleted, the channel may have looked empty.
    const isEmpty = known?.seedKind === null && channelStore.listMessages(id, { limit: 1 }).length === 0
    if (isEmpty) channelStore.deleteChannelForSync(id)
    return null
  }
  const metadata = isText(row.metadata) ? parseJson(row.metadata) : null
  const { topic, icon, orgId } = isRecord(metadata) ? metadata : {}
  const name = isText(row.title) ? row.title.trim() : ''
  const looks = { topic: isText(topic) ? topic : null, icon: isText(icon) ? icon : null }
  if (known) return channelStore.updateChannel(id, { ...looks, ...(name && known.seedKind !== 'division' && { name }) })
  const ofOrganisation = isText(orgId) && orgId ? channelStore.listChannels(orgId) : []
  // An organisation may exist there alone, and each device has made the channels of the chart itself.
  const isOwn =
    ofOrganisation.length === 0 || ofOrganisation.some((channel) => channel.seedKind && channel.name === name)
  if (!name || isOwn) return null
  channelStore.createChannel({ ...looks, name, orgId: orgId as string, createdBy: USER_MEMBER_ID }, id)
  return null
}
