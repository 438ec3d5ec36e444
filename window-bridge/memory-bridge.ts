import type { BridgeTransport } from './bridge-transport.ts'

export type MemoryBridge = ReturnType<typeof createMemoryBridge>

export function createMemoryBridge({ request, subscription }: BridgeTransport) {
  return {
    importMemoryText: request('dori:import-memory-text', 1),
    memoryGraph: request('tarvio:memory-graph', 1),
    memoryGraphNode: request('tarvio:memory-graph-node', 1),
    memoryStagingList: request('tarvio:memory-staging-list', 1),
    memoryLint: request('tarvio:memory-lint', 0),
    memoryCreateFrontier: request('tarvio:memory-create-frontier', 1),
    memoryUpdate: request('tarvio:memory-update', 1),
    memorySynthesizeCrossRefs: request('tarvio:memory-synthesize-crossrefs', 0),

    onMemoryImported: subscription('tarvio:memory-imported'),
  }
}
