/** What the agents can do. Each subsystem joins here with a line: an object that holds, by their names, what carries out its tools. */
import { AgentToolList } from '../agents/tools/agent-tool-list.ts'

export function createAgentTools(): AgentToolList {
  return new AgentToolList({ executors: {}, customTools: { list: () => [] } })
}
