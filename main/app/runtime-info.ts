import { homedir } from 'node:os'
import type { RuntimeInfo } from '../../window-bridge/chat.ts'
import type { AccountRecord } from './accounts/tarvio-account.ts'
import type { AnswerRequest } from './page-calls.ts'

type Dependencies = {
  appVersion: string
  accountRecord: Pick<AccountRecord, 'readTarvioAccount'>
  overlay: { ghostMode: boolean }
  environment: NodeJS.ProcessEnv
  logMain: (message: string) => void
}

/** What a page asks first: whom it serves, and where. */
export function answerRuntimeInfo(answer: AnswerRequest, dependencies: Dependencies): void {
  const { appVersion, accountRecord, overlay, environment, logMain } = dependencies
  answer('tarvio:start', (): RuntimeInfo => {
    logMain('IPC START — returning runtime info')
    const account = accountRecord.readTarvioAccount()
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
