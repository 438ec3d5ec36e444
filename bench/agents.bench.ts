import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTestConfig, createTestRuntime } from '../main/agents/runtime/run/runtime-fixture.ts'
import { type Figure, timeInTurns } from './figure.ts'

const COUNTS = [10, 100, 1_000, 10_000]
const ROUNDS = 3

/** What the cost for each agent must not grow with. */
export async function measure(): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const count of COUNTS) {
    const cleanups: (() => unknown)[] = []
    const { services, accounts } = await createTestRuntime({ after: (cleanup) => void cleanups.push(cleanup as never) })
    const { agentManager } = services
    const paths = Array.from({ length: count }, (_, index) => {
      const id = `agent-${index}`
      const folder = accounts.getAccountTarvioPath('agents', id)
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'config.json'), JSON.stringify(createTestConfig({ id, name: id })))
      return join(folder, 'config.json')
    })
    await agentManager.loadAll() // completes the records
    const [loading, reading] = await timeInTurns(
      ROUNDS,
      async () => {
        agentManager.unloadForProfileSwitch()
        await agentManager.reloadForCurrentProfile()
      },
      () => paths.map((path) => JSON.parse(readFileSync(path, 'utf8'))),
    )
    const [agent] = agentManager.agents
    const [pushing, copying] = await timeInTurns(
      ROUNDS,
      () => {
        agentManager.broadcastStatus(agent!)
        agentManager.listAgents()
      },
      () => JSON.stringify(agentManager.listAgents()),
    )
    const named = count.toLocaleString('en')
    figures.push(
      {
        figure: `loading ${named} agents`,
        measured: loading!,
        yardstick: 'reading their files',
        yardstickMeasured: reading!,
      },
      {
        figure: `renewing one of ${named} agents for the pages`,
        measured: pushing!,
        yardstick: 'the same list as text',
        yardstickMeasured: copying!,
      },
    )
    agentManager.shutdown()
    for (const cleanup of cleanups.reverse()) await cleanup()
  }
  return figures
}
