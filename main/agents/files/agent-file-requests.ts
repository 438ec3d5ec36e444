/** The pages' requests about the files of the agents. */
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { Log } from '../../app/log.ts'
import type { PageCallRegistry } from '../../app/page-calls.ts'
import type { AgentFiles } from './agent-files.ts'

type Dependencies = {
  agentFiles: AgentFiles
  system: Pick<SystemHost, 'chooseFiles'>
  log: Log
}

/**
 * The arguments go on as they came: AgentFiles decides which names and paths it accepts, and
 * answers a refusal as null, an empty list or success false.
 */
export function answerAgentFileRequests(calls: PageCallRegistry, { agentFiles, system, log }: Dependencies): void {
  const { answer, answerWindow } = calls
  answer('tarvio:agent-fs-list-dir', (...call) => agentFiles.listDir(...call))
  answer('tarvio:agent-fs-read-file', (...call) => agentFiles.readText(...call))
  answer('tarvio:agent-fs-read-file-base64', (...call) => agentFiles.readBase64(...call))
  answer('tarvio:agent-fs-write-file', (...call) => agentFiles.write(...call))
  // Shares `write` with the channel above, since that takes a string or a Uint8Array alike.
  answer('tarvio:agent-fs-write-file-bytes', (...call) => agentFiles.write(...call))
  answer('tarvio:agent-fs-create-dir', (...call) => agentFiles.createDir(...call))
  answer('tarvio:agent-fs-delete', (...call) => agentFiles.delete(...call))
  answer('tarvio:agent-fs-rename', (...call) => agentFiles.rename(...call))
  // The dialog goes in as a callback, so it opens only once the folder is accepted and created,
  // and other file calls are not held up while the user chooses.
  answerWindow('tarvio:agent-fs-pick-and-copy', (over, agentId, folder) =>
    agentFiles.pickAndCopy(agentId, folder, () =>
      system.chooseFiles({ title: 'Add files to agent', many: true, over }),
    ),
  )
  log('agent-fs', 'Agent FS IPC handlers registered')
}
