/** What the agents can do. Each subsystem joins here with a line: an object that holds, by their names, what carries out its tools. */
import { AgentToolList } from '../agents/tools/agent-tool-list.ts'
import { createFileTools } from '../agents/tools/files/file-tools.ts'
import type { Frame } from '../app/frame.ts'
import type { createChannelServices } from './channel-services.ts'

type Dependencies = ReturnType<typeof createChannelServices> & { frame: Frame }

export function createAgentTools({ frame, ...dependencies }: Dependencies): AgentToolList {
  const { system } = frame.shell
  const common = {
    ...dependencies,
    environment: process.env,
    platform: process.platform,
    log: (message: string) => frame.log('agent', message),
  }
  return new AgentToolList({
    executors: {
      ...createFileTools({ ...common, fetch: system.fetch }),
    },
    customTools: { list: () => [] },
  })
}
