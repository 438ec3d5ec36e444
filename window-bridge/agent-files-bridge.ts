/*
 * Binds the channels for an agent's files to named members by handing each channel name to the
 * transport's `request`. The number beside a channel equals the parameter count of its signature
 * in `AgentFileRequests`, optional ones included.
 */
import type { BridgeTransport } from './bridge-transport.ts'

export type AgentFilesBridge = ReturnType<typeof createAgentFilesBridge>

export function createAgentFilesBridge({ request }: BridgeTransport) {
  // Saving text has 4 because `version` may follow agentId, path and content.
  return {
    agentFsListDir: request('tarvio:agent-fs-list-dir', 2),
    agentFsReadFile: request('tarvio:agent-fs-read-file', 2),
    agentFsReadFileBase64: request('tarvio:agent-fs-read-file-base64', 2),
    agentFsWriteFile: request('tarvio:agent-fs-write-file', 4),
    agentFsCreateDir: request('tarvio:agent-fs-create-dir', 2),
    agentFsDelete: request('tarvio:agent-fs-delete', 2),
    agentFsRename: request('tarvio:agent-fs-rename', 3),
    agentFsWriteFileBytes: request('tarvio:agent-fs-write-file-bytes', 3),
    agentFsPickAndCopy: request('tarvio:agent-fs-pick-and-copy', 2),
  }
}
