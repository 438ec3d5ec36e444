/** The files of an agent, as the user looks at them. Paths are relative to the agent's folder; an empty one is the folder itself. */
export type AgentFsEntry = {
  name: string
  isDirectory: boolean
  size: number
  modifiedAt: number
}

type FileFacts = Pick<AgentFsEntry, 'size' | 'modifiedAt'>
export type AgentFileText = FileFacts & { content: string; version: string }
/** `hasChanged` says that others have written the file since it had the version that the new text was made from. */
export type AgentFileWritten = { success: true; version: string } | { success: false; hasChanged: boolean }
export type AgentFileBytes = FileFacts & { base64: string }

export type AgentFileRequests = {
  'tarvio:agent-fs-list-dir': (agentId: string, path: string) => AgentFsEntry[]
  /** null for what is no file, is too large or can't be read. */
  'tarvio:agent-fs-read-file': (agentId: string, path: string) => AgentFileText | null
  'tarvio:agent-fs-read-file-base64': (agentId: string, path: string) => AgentFileBytes | null
  /** Without a version, the text takes the place of whatever is there. */
  'tarvio:agent-fs-write-file': (agentId: string, path: string, content: string, version?: string) => AgentFileWritten
  'tarvio:agent-fs-write-file-bytes': (agentId: string, path: string, content: Uint8Array) => { success: boolean }
  'tarvio:agent-fs-create-dir': (agentId: string, path: string) => { success: boolean }
  'tarvio:agent-fs-delete': (agentId: string, path: string) => { success: boolean }
  'tarvio:agent-fs-rename': (agentId: string, from: string, to: string) => { success: boolean }
  /** Lets the user choose files and copies them into the folder. `copied` are the names that they have there. */
  'tarvio:agent-fs-pick-and-copy': (agentId: string, folder: string) => { success: boolean; copied: string[] }
}
