/*
 * Times the custom tools of an agent and how far the app keeps up with them. A test toolbox gets a
 * workspace of generated tool files, and the list built from them serves the code and pause
 * figures, while the list figure builds its own anew each time. Pauses come last, because that
 * figure ends the agent's run, on which the other two still depend.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentTool } from '../main/agents/runtime/run/tools/agent-tool.ts'
import { createTestToolbox } from '../main/agents/tools/toolbox-fixture.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 20
/**
 * The figure in measureList spells out 20, so its text has to change with this number.
 */
const TOOLS = 20
const WATCHED_MS = 3_000
/**
 * The recursion has no end condition, and count(*) must see the last row before it can answer, so
 * no result ever comes.
 */
const ENDLESS_QUERY = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n'

export async function measure(): Promise<Figure[]> {
  const cleanups: (() => unknown)[] = []
  try {
    const agent = await createTestToolbox({ after: (cleanup: () => unknown) => void cleanups.push(cleanup) })
    const { agentTools } = agent.services.agentRuntimeServices
    const setting = agent.getSetting()
    const folder = join(setting.workspaceDir, 'tools')
    mkdirSync(folder, { recursive: true })
    const files = Array.from({ length: TOOLS }, (_, index) => join(folder, `tool-${index}.js`))
    // The loop sits inside the exported function: loading the file ends, and only a call of the
    // tool runs on for ever.
    for (const file of files) writeFileSync(file, 'module.exports = async () => { for (;;); }')
    const listTools = async () => {
      await agentTools.refreshCustomTools(setting)
      return agentTools.buildTools(setting, 'current')
    }
    const tools = await listTools()
    return [
      await measureList(listTools, files),
      await measureCode(tools, setting.workspaceDir),
      await measurePauses(tools, () => setting.run.endNow({ isFailure: false })),
    ]
  } finally {
    // Undone in reverse, so that what was set up last goes before the things it may rest on.
    for (const cleanup of cleanups.reverse()) await cleanup()
  }
}

async function measureList(listTools: () => unknown, files: string[]): Promise<Figure> {
  const [measured, yardstickMeasured] = await timeInTurns(ROUNDS * 10, listTools, () => {
    for (const file of files) readFileSync(file, 'utf8')
  })
  return {
    figure: 'the tools of an agent that has written 20',
    measured: measured!,
    yardstick: 'reading their files',
    yardstickMeasured: yardstickMeasured!,
  }
}

async function measureCode(tools: AgentTool[], folder: string): Promise<Figure> {
  const script = join(folder, 'empty.cjs')
  writeFileSync(script, '')
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    () => call(tools, 'execute_code', { code: 'return 1' }),
    () => spawnSync(process.execPath, [script]),
  )
  return {
    figure: 'code of an agent that returns 1',
    measured: measured!,
    yardstick: 'an empty script',
    yardstickMeasured: yardstickMeasured!,
  }
}

/** While agents do their worst, the app goes on. */
async function measurePauses(tools: AgentTool[], stop: () => void): Promise<Figure> {
  // The idle app has to be watched before the endless calls begin.
  const yardstickMeasured = await findLongestPause()
  // Not awaited here, since neither call ends by itself; their promises are kept for after the
  // stop.
  const endless = [call(tools, 'tool-0', {}), call(tools, 'db_query', { sql: ENDLESS_QUERY })]
  const measured = await findLongestPause()
  // Must precede the await below, which would otherwise wait for two calls that go on.
  stop()
  await Promise.all(endless)
  return {
    figure: 'the longest pause of the app while a tool and a query of an agent run without end',
    measured,
    yardstick: 'of the idle app',
    yardstickMeasured,
  }
}

async function findLongestPause(): Promise<string> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await wait(WATCHED_MS)
  delays.disable()
  // The histogram counts in nanoseconds: a max of 12_345_678 becomes "12.35 ms".
  return `${(delays.max / 1_000_000).toFixed(2)} ms`
}

function call(tools: AgentTool[], name: string, params: Record<string, unknown>) {
  // An unknown name throws here, as find returns undefined. Nobody aborts this signal, so a call
  // ends by itself or with the run.
  return tools.find((tool) => tool.name === name)!.execute('call', params, new AbortController().signal)
}
