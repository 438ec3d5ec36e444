/** Sends the arguments of a later start to the running app, while the thread that started this one waits. */
import { connect } from 'node:net'
import { workerData } from 'node:worker_threads'
import type { HandOver } from './single-instance.ts'

const { address, argv, outcome }: HandOver = workerData
const socket = connect(address, () => socket.end(JSON.stringify(argv), () => settle(true)))
socket.on('error', () => settle(false))

function settle(delivered: boolean) {
  outcome[1] = Number(delivered)
  Atomics.store(outcome, 0, 1)
  Atomics.notify(outcome, 0)
}
