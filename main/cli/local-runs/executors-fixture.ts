/** What agents work with through the coding CLIs, in the home folder of a test. */
import { join } from 'node:path'
import type { FakePrograms } from '../../../test/fakes/local-programs.ts'
import { JsonRecordFile } from '../../files/json-record-file.ts'
import { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { CreditTracker } from '../../providers/usage/credit-tracker.ts'
import { CodexKey } from '../codex-key.ts'
import { CliMcpConfig } from '../mcp-config.ts'
import { CliProcesses } from '../processes/cli-processes.ts'
import { CliShims } from '../processes/cli-shims.ts'
import { CodexThreadUsage } from './codex-thread-usage.ts'
import { LocalExecutors } from './local-executors.ts'

type Setting = {
  home: string
  programs: FakePrograms
  log: (line: string) => void
  record?: CreditTracker['record']
}

export function createTestExecutors({ home, programs, log, record = () => 0 }: Setting) {
  const device = { homeFolder: home, environment: {}, programs }
  const signIns = new CliSignIns(device)
  const providerManager = { getApiKeyForType: () => '' }
  const localExecutors = new LocalExecutors({
    accounts: { getAccountUserDataRoot: () => home },
    programs,
    signIns,
    cliProcesses: new CliProcesses({
      programs,
      shims: new CliShims(() => home),
      notesFolder: join(home, 'notes'),
      log,
    }),
    cliMcpConfig: new CliMcpConfig({
      ...device,
      app: { selfCommand: (args) => ({ command: 'app', args, env: {} }) },
      vaultEnabled: true,
    }),
    codexKey: new CodexKey({ ...device, providerManager, signIns }),
    codexThreadUsage: new CodexThreadUsage(new JsonRecordFile({ locate: () => join(home, 'usage.json'), log })),
    providerManager,
    creditTracker: { record },
    log,
  })
  return { localExecutors, signIns }
}
