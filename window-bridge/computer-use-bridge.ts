import type { BridgeTransport } from './bridge-transport.ts'

export type ComputerUseBridge = ReturnType<typeof createComputerUseBridge>

export function createComputerUseBridge({ request, subscription }: BridgeTransport) {
  return {
    listCuaTraces: request('dori:list-cua-traces', 1),
    getAgentCuaTraces: request('dori:get-agent-cua-traces', 2),
    getAgentCuaTraceAnalytics: request('dori:get-agent-cua-trace-analytics', 2),
    getCuaTrace: request('dori:get-cua-trace', 1),
    getCuaTraceAnalytics: request('dori:get-cua-trace-analytics', 1),

    computerUse: {
      status: request('computer-use:status', 0),
      abortCurrent: request('computer-use:abort-current', 0),
      openSystemSettings: request('computer-use:open-system-settings', 0),
      onEvent: subscription('computer-use:event'),
      onPermission: subscription('computer-use:permission'),
    },
  }
}
