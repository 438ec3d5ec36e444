import type { ScopeInstance } from '../../../window-bridge/memory.ts'

/** What is read here of an agent's configuration. */
export type AgentDescription = {
  id: string
  name: string
  role?: string
  agentRole?: string
  goal?: string
  promptToFollow?: string
  description?: string
  systemPrompt?: string
  departmentId?: string
  sectionId?: string
  /** Names of tools. */
  tools?: { allow?: string[] }
  /** False when the agent shall not be told what the user has talked about before. */
  retrieveUserMemory?: boolean
}

/** The memories that an agent may read. */
export function accessibleScopes({ id, departmentId, sectionId }: AgentDescription): ScopeInstance[] {
  return [
    { scope: 'user', scopeId: 'user' },
    { scope: 'agent', scopeId: id },
    { scope: 'global', scopeId: 'global' },
    ...(departmentId ? [{ scope: 'department' as const, scopeId: departmentId }] : []),
    ...(sectionId ? [{ scope: 'section' as const, scopeId: sectionId }] : []),
  ]
}
