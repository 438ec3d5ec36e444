/**
 * Keeps the channels in step with the organisation chart: each organisation and each division has one, and its agents are in
 * it. Whoever changes the chart calls the hook of the change afterwards.
 */
import type { Channel } from '../../../window-bridge/channels.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'
import type { ChannelStore } from '../channel-store.ts'
import { type Division, readDivisions, readOrganisationChart } from './organisation-chart.ts'

/**
 * Stored as the creator of seeded channels and as the one who added their members, which tells
 * them apart from what others have made.
 */
export const CHANNEL_SEEDER_ID = 'system:channel-seeder'

type AgentPlace = { orgId: string; divisionId?: string }
/**
 * `created` is false where the channel was there before; the backfill counts by it.
 */
type Ensured = { channelId: string; created: boolean }
/**
 * `agentsJoined` counts agents, not memberships. The numbers are all 0 where `ran` is false.
 */
export type BackfillResult = { ran: boolean; orgsSeeded: number; divisionsSeeded: number; agentsJoined: number }

type Dependencies = {
  channelStore: ChannelStore
  /** Where the account keeps its organisation chart. */
  locateChart: () => string
  preferences: JsonRecordFile
}

export class ChannelSeeder {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  ensureMainForOrg(orgId: string): Ensured {
    const { channelStore } = this.#dependencies
    // Looking first makes the call repeatable, which the hooks and the backfill rely on. The
    // database allows only one main channel for each organisation.
    const found = channelStore.findMainChannelForOrg(orgId)
    if (found) return { channelId: found.id, created: false }
    const channel = channelStore.createChannel({ name: 'main', orgId, seedKind: 'main', createdBy: CHANNEL_SEEDER_ID })
    return { channelId: channel.id, created: true }
  }

  ensureDivisionChannel(divisionId: string): Ensured {
    // The chart is read only if the channel is missing, so an existing channel is found even when
    // its division is no longer in the chart.
    return this.#ensureForDivision(divisionId, () => readDivisions(this.#dependencies.locateChart()))
  }

  onAgentCreated(agentId: string, orgId: string, divisionId: string): void {
    // Both channels are settled before the transaction. An unknown division throws here, before
    // the agent has joined either, though a newly made main channel stays.
    const channels = [this.ensureMainForOrg(orgId), this.ensureDivisionChannel(divisionId)]
    this.#dependencies.channelStore.runInChannelTransaction(() => {
      for (const { channelId } of channels) this.#join(channelId, agentId)
    })
  }

  onAgentDeleted(agentId: string): void {
    this.#dependencies.channelStore.removeAgentFromAllChannels(agentId)
  }

  /** Who goes over to another organisation takes no channel along. */
  onAgentMoved(agentId: string, from: AgentPlace, to: AgentPlace): void {
    const { channelStore } = this.#dependencies
    // Within one organisation only the channel of the old division is left; the main channel and
    // those without a division stay. On a move from `acme` to `second`, all channels of `acme`
    // that the agent is in are left, whoever made them.
    const isLeft = ({ orgId, divisionId, seedKind }: Channel) =>
      from.orgId === to.orgId ? seedKind === 'division' && divisionId === from.divisionId : orgId === from.orgId
    // Settled before any change of membership, and the new channels are ensured before the agent
    // leaves the old ones. If the new division is unknown, the agent therefore keeps its places.
    const left = channelStore.listChannelsForAgent(agentId).filter(isLeft)
    const joined = [this.ensureMainForOrg(to.orgId)]
    if (to.divisionId) joined.push(this.ensureDivisionChannel(to.divisionId))
    channelStore.runInChannelTransaction(() => {
      // Leaving comes before joining: where old and new division are the same, its channel is in
      // both lists, and the agent must end up inside.
      for (const { id } of left) channelStore.removeChannelMemberForSync(id, agentId)
      for (const { channelId } of joined) this.#join(channelId, agentId)
    })
  }

  onDepartmentMoved(agentIds: readonly string[], oldDivisionId: string | null, newDivisionId: string): void {
    // Returns before `ensureDivisionChannel`, so moving an empty department makes no channel.
    if (agentIds.length === 0) return
    const { channelStore } = this.#dependencies
    // May be missing, for instance because it was deleted; then there is nothing to leave, and the
    // agents only join. The main channel is not touched here.
    const oldChannel = oldDivisionId ? channelStore.findDivisionChannel(oldDivisionId) : null
    const { channelId } = this.ensureDivisionChannel(newDivisionId)
    channelStore.runInChannelTransaction(() => {
      for (const agentId of agentIds) {
        if (oldChannel) channelStore.removeChannelMemberForSync(oldChannel.id, agentId)
        this.#join(channelId, agentId)
      }
    })
  }

  onDivisionCreated(divisionId: string): void {
    this.ensureDivisionChannel(divisionId)
  }

  onDivisionRenamed(divisionId: string, name: string): void {
    const { channelStore } = this.#dependencies
    const channel = channelStore.findDivisionChannel(divisionId) // unless the user has deleted it
    if (channel) channelStore.renameChannelForSync(channel.id, name)
  }

  /** All that was said in its channel goes with it. */
  onDivisionDeleted(divisionId: string): void {
    const { channelStore } = this.#dependencies
    const channel = channelStore.findDivisionChannel(divisionId)
    if (channel) channelStore.deleteChannelForSync(channel.id)
  }

  /** What was said in it was to be deleted with it. */
  onOrgDeleted(orgId: string): void {
    const { channelStore } = this.#dependencies
    channelStore.runInChannelTransaction(() => {
      // Takes every channel that the store lists for the organisation, not just the seeded ones.
      for (const { id } of channelStore.listChannels(orgId)) channelStore.deleteChannelForSync(id)
    })
  }

  /** Once for each account: makes the channels of a chart from before there were any. */
  runBackfillIfNeeded(): BackfillResult {
    const { channelStore, locateChart, preferences } = this.#dependencies
    const channelPreferences = preferences.read()['channels']
    // Kept so that the other channel preferences can be written back together with the mark.
    const known = isRecord(channelPreferences) ? channelPreferences : {}
    const result = { ran: false, orgsSeeded: 0, divisionsSeeded: 0, agentsJoined: 0 }
    if (known['backfillV1Completed'] === true) return result

    const { orgIds, divisions, agents } = readOrganisationChart(locateChart())
    // No chart yet: it returns without setting the mark, so a later call looks again.
    if (!orgIds) return result
    channelStore.runInChannelTransaction(() => {
      const mains = new Map(orgIds.map((id) => [id, this.ensureMainForOrg(id)]))
      // Hands over the divisions already read, so the chart is not read again for each missing
      // channel.
      const ofDivisions = new Map(divisions.map(({ id }) => [id, this.#ensureForDivision(id, () => divisions)]))
      const countCreated = (ensured: Map<string, Ensured>) => [...ensured.values()].filter((one) => one.created).length
      result.orgsSeeded = countCreated(mains)
      result.divisionsSeeded = countCreated(ofDivisions)
      // The filter also does the joining. An organisation or division that the chart does not know
      // gives undefined and is dropped, so an agent may join two channels, one or none, and counts
      // if there was at least one.
      result.agentsJoined = agents.filter(({ id, orgId, divisionId }) => {
        const joined = [mains.get(orgId), ofDivisions.get(divisionId)].filter((channel) => channel !== undefined)
        for (const { channelId } of joined) this.#join(channelId, id)
        return joined.length > 0
      }).length
    })
    // Where the file cannot be read, all that it holds would be lost. The backfill then runs again, and finds all done.
    if (preferences.isReadable()) preferences.update({ channels: { ...known, backfillV1Completed: true } })
    // `ran` is true even where the mark could not be saved; the next call then finds the channels
    // and reports 0 created.
    return { ...result, ran: true }
  }

  /**
   * `readKnown` is called only when the channel has to be made, which lets one caller read the
   * chart late and the other pass a list it holds.
   */
  #ensureForDivision(divisionId: string, readKnown: () => Division[]): Ensured {
    const { channelStore } = this.#dependencies
    const found = channelStore.findDivisionChannel(divisionId)
    if (found) return { channelId: found.id, created: false }
    const division = readKnown().find(({ id }) => id === divisionId)
    if (!division) throw new Error(`ensureDivisionChannel: division not found: ${divisionId}`)
    // Name and organisation are copied from the chart at this moment; a later change of name
    // arrives only through `onDivisionRenamed`.
    const { name, orgId } = division
    const channel = channelStore.createChannel({
      name,
      orgId,
      divisionId,
      seedKind: 'division',
      createdBy: CHANNEL_SEEDER_ID,
    })
    return { channelId: channel.id, created: true }
  }

  #join(channelId: string, agentId: string): void {
    this.#dependencies.channelStore.addChannelMember(channelId, agentId, CHANNEL_SEEDER_ID)
  }
}
