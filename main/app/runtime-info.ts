/*
 * Registers the answer to `tarvio:start`, which gathers the account, the folders and the overlay's
 * state into one record. These are read at each request and not at registration, so a page that
 * asks after a change gets the current values.
 */
import { homedir } from 'node:os'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { RuntimeInfo } from '../../window-bridge/chat.ts'
import type { AccountRecord } from './accounts/tarvio-account.ts'
import type { AnswerWindowRequest } from './page-calls.ts'

type Dependencies = {
  appVersion: string
  accountRecord: Pick<AccountRecord, 'readTarvioAccount'>
  overlay: { ghostMode: boolean }
  agentManager: { tellOfApprovals(window: AppWindow): void }
  environment: NodeJS.ProcessEnv
  logMain: (message: string) => void
}

/** What a page asks first: whom it serves, and where. */
export function answerRuntimeInfo(answerWindow: AnswerWindowRequest, dependencies: Dependencies): void {
  const { appVersion, accountRecord, overlay, agentManager, environment, logMain } = dependencies
  answerWindow('tarvio:start', (from): RuntimeInfo => {
    logMain('IPC START — returning runtime info')
    agentManager.tellOfApprovals(from)
    const account = accountRecord.readTarvioAccount()
    // The page learns that `OPENAI_API_KEY` is set, but not its value. Without an account the
    // email, name and picture are undefined, and a null name or picture becomes undefined too.
    return {
      version: appVersion,
      auth: {
        authMethod: environment.OPENAI_API_KEY ? 'OPENAI_API_KEY' : undefined,
        email: account?.email,
        name: account?.name ?? undefined,
        pictureUrl: account?.pictureUrl ?? undefined,
      },
      mcpServers: [],
      projectPath: process.cwd(),
      homePath: homedir(),
      ghostMode: overlay.ghostMode,
    }
  })
}
