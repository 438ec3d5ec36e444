import { parentPort, workerData } from 'node:worker_threads'
import { gzipSync } from 'node:zlib'
import type { MemoryGraphTable, PackedMemoryGraph } from '../../window-bridge/memory.ts'
import { type GraphQuery, queryMemoryGraphTable } from './memory-graph.ts'

const { files, nodes, others, edges } = queryMemoryGraphTable(workerData as GraphQuery)
const table: MemoryGraphTable = { files, nodes, others, edges }
const packed: PackedMemoryGraph = gzipSync(JSON.stringify(table), { level: 1 }).toString('base64')
parentPort!.postMessage(packed)
