import { parentPort, workerData } from 'node:worker_threads'
import { gzipSync } from 'node:zlib'
import type { MemoryGraphTable, PackedMemoryGraph } from '../../window-bridge/memory.ts'
import { type GraphQuery, queryMemoryGraphTable } from './memory-graph.ts'

const { files, nodes, others, edges } = queryMemoryGraphTable(workerData as GraphQuery)
// More digits nobody can see, and they would be a third of what the page has to take in.
nodes.qualityScore = nodes.qualityScore.map((score) => Number(score.toPrecision(6)))
const table: MemoryGraphTable = { files, nodes, others, edges }
const packed: PackedMemoryGraph = gzipSync(JSON.stringify(table), { level: 1 }).toString('base64')
parentPort!.postMessage(packed)
