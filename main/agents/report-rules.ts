import { type PublicTextRules, projectTextRules, publicTextRules, subjectsOf } from '../../window-bridge/public-text.ts'
import { isText } from '../../window-bridge/shapes.ts'
import type { AgentConfig } from './agent-config.ts'

type Assigned = Pick<AgentConfig, 'name' | 'role' | 'goal' | 'promptToFollow' | 'workspace'>

/**
 * What the user has asked for is no inner working of the app, be it news of a coding CLI or the state of a daemon: the report may
 * speak of it. `asked` is what this run was about.
 */
export function reportRules(agent?: Assigned, ...asked: (string | undefined)[]): PublicTextRules {
  if (agent?.workspace?.projectPath) return projectTextRules('')
  const { name, role, goal, promptToFollow } = agent ?? {}
  return publicTextRules('', subjectsOf([name, role, goal, promptToFollow, ...asked].filter(isText)))
}
