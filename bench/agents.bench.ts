/*
 * Times loading agents and renewing one of them for the pages, at counts from ten to ten thousand.
 * Each count gets a runtime of its own, whose account folder is filled with agent files before
 * anything is timed. The yardsticks do the bare part of the same work, so a cost for each agent
 * that grows with their number shows as a widening gap between the figures of one count and the
 * next.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AgentManager } from '../main/agents/manager/agent-manager.ts'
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
    const paths = await storeAgents(count, agentManager, accounts.getAccountTarvioPath())
    const [loading, reading] = await timeInTurns(
      ROUNDS,
      async () => {
        // Unloading comes first in each round, so that a reload does not start with the agents of
        // the round before.
        agentManager.unloadForProfileSwitch()
        await agentManager.reloadForCurrentProfile()
      },
      () => paths.map((path) => JSON.parse(readFileSync(path, 'utf8'))),
    )
    // Taken after the last reload, so that the agent is one the manager holds now and not one it
    // has unloaded.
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
    // Runs after the manager has shut down and before the next count begins, so the runtimes do
    // not pile up.
    for (const cleanup of cleanups.reverse()) await cleanup()
  }
  return figures
}

/** As they lie there after earlier starts: the first one completes their records and gives them their places. */
async function storeAgents(count: number, agentManager: AgentManager, account: string): Promise<string[]> {
  const locate = (id: string) => join(account, 'agents', id, 'config.json')
  const store = (id: string, config: object) => {
    mkdirSync(dirname(locate(id)), { recursive: true })
    // The id and name stand after the spread, so one completed config can be stored for many
    // agents, each under its own id.
    writeFileSync(locate(id), JSON.stringify({ ...config, id, name: id }))
  }
  store('agent-0', createTestConfig())
  await agentManager.loadAll()
  agentManager.unloadForProfileSwitch()
  // Read back from the disk, because loadAll is given the bare test config and the completed
  // record is what the copies need.
  const complete = JSON.parse(readFileSync(locate('agent-0'), 'utf8'))
  const ids = Array.from({ length: count }, (_, index) => `agent-${index}`)
  // This writes agent-0 once more too, with its completed record.
  for (const id of ids) store(id, complete)
  for (const list of ['org/departments.json', 'agents/sections.json']) {
    const path = join(account, list)
    const names = ids.map((id) => JSON.stringify(id)).join()
    // Puts all ids where the first one stood. With a count of 3, ["agent-0"] becomes
    // ["agent-0","agent-1","agent-2"]. The quotes are part of the search, so only the whole id
    // matches.
    writeFileSync(path, readFileSync(path, 'utf8').replaceAll('"agent-0"', names))
  }
  return ids.map(locate)
}
