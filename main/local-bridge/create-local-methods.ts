/*
 * Gathers the methods for agents, channels and deliveries in one registry, under the names by
 * which callers ask for them, and logs the names once all are registered.
 */
import type { createChannelBridgeMethods } from '../channels/index.ts'
import { type AgentMethodDependencies, createAgentMethods } from './agent-methods.ts'
import { createDeliveryMethods, type DeliveryMethodDependencies } from './delivery-methods.ts'
import { LocalMethods } from './local-methods.ts'

type Dependencies = AgentMethodDependencies &
  DeliveryMethodDependencies & { channelBridgeMethods: ReturnType<typeof createChannelBridgeMethods> }

export function createLocalMethods({ channelBridgeMethods, ...dependencies }: Dependencies): LocalMethods {
  const localMethods = new LocalMethods()
  // Where two groups share a name, the later one wins, before the registry sees either.
  const methods = {
    ...createAgentMethods(dependencies),
    ...channelBridgeMethods,
    ...createDeliveryMethods(dependencies),
  }
  for (const [name, method] of Object.entries(methods)) localMethods.registerLocalMethod(name, method)
  dependencies.log(`local bridge methods registered: ${localMethods.listNames().join(', ')}`)
  return localMethods
}
