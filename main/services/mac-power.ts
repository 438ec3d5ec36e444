/** When a Mac sleeps and wakes, so that the agents can work. */
import { parseCronExpression } from '../../window-bridge/cron-expression.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { ServerMode } from '../agents/manager/wake-schedule/server-mode.ts'
import { WakeSchedule } from '../agents/manager/wake-schedule/wake-schedule.ts'
import type { Frame } from '../app/frame.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { runProgram } from '../programs/run-program.ts'

type Dependencies = { frame: Frame; programs: LocalPrograms; agentManager: AgentManager }

export function createMacPower({ frame, programs, agentManager }: Dependencies) {
  const { accounts } = frame
  const log = (message: string) => frame.log('agents', message)
  const setting = {
    platform: process.platform,
    runTool: (program: string, args: string[], timeoutMs: number) =>
      runProgram(program, args, { environment: programs.environmentFor(program), timeoutMs }),
    now: Date.now,
    log,
  }
  const fileOf = (name: string) => new JsonRecordFile({ locate: () => accounts.getAccountTarvioPath(name), log })
  return {
    serverMode: new ServerMode({ ...setting, file: fileOf('server-mode.json') }),
    wakeSchedule: new WakeSchedule({
      ...setting,
      file: fileOf('pmset-state.json'),
      listSchedules: () => listSchedules(agentManager),
    }),
  }
}

/** Of the agents that work. */
function listSchedules({ agents }: AgentManager): string[] {
  const schedules = Array.from(agents, ({ config: { schedule, status } }) =>
    schedule && status !== 'stopped' && status !== 'failed' ? schedule : '',
  )
  return [...new Set(schedules)].filter(parseCronExpression)
}
