/*
 * Draws the icons of the services found for a delivery, with the connectors of its agent as a
 * fallback.
 */
import { useMemo } from 'react'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { ActivityIconStrip } from '../../connectors/icons/activity-icon.tsx'
import { getDeliveryActivityIcons, getFallbackAgentConnectorIds } from '../../connectors/icons/activity-icons.ts'
import { useAgentFeedStore } from '../../stores.ts'

/** The services that the delivery had to do with. */
export function DeliveryIcons({ delivery }: { delivery: DeliveryRecord }) {
  // Undefined when the feed does not know the agent.
  const agent = useAgentFeedStore(({ agents }) => agents.find(({ id }) => id === delivery.agentId))
  // Worked out again only when the delivery or the agent is another object.
  const icons = useMemo(
    () => getDeliveryActivityIcons(delivery, getFallbackAgentConnectorIds(agent)),
    [delivery, agent],
  )
  return <ActivityIconStrip icons={icons} />
}
