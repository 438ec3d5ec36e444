/*
 * Builds the graph for the query in workerData and transfers its JSON bytes to the parent,
 * uncopied.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { type GraphQuery, queryMemoryGraph } from '../memory/memory-graph.ts'

const json = new TextEncoder().encode(JSON.stringify(queryMemoryGraph(workerData as GraphQuery)))
parentPort!.postMessage(json, [json.buffer])
