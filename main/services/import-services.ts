/** Agents that come from a catalogue, a file or a repository. */
import type { Frame } from '../app/frame.ts'
import { AgentSpecs } from '../extensions/agent-specs/agent-specs.ts'
import { GitHubImports } from '../extensions/import/github-imports.ts'
import { GitHubToken } from '../extensions/import/github-token.ts'
import { answerImportRequests } from '../extensions/import/import-requests.ts'
import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { createAgentServices } from './agent-services.ts'
import type { ChatServices } from './chat-services.ts'
import type { createConnectorServices } from './connector-services.ts'
import type { ModelServices } from './model-services.ts'
import type { OrganisationServices } from './organisation-services.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = ModelServices &
  OrganisationServices &
  ReturnType<typeof createAgentServices> &
  Pick<ReturnType<typeof createConnectorServices>, 'connectedApps'> & {
    frame: Frame
    programs: LocalPrograms
    signIns: CliSignIns
  }

export function createImportServices(dependencies: Dependencies) {
  const { frame, connectedApps, agentSections: placement } = dependencies
  const { accounts, shell } = frame
  const locateAgentsFolder = () => accounts.getAccountTarvioPath('agents')
  const agentSpecs = new AgentSpecs({
    ...dependencies,
    locateAgentsFolder,
    listConnected: () => connectedApps.list(),
    now: Date.now,
    log: (message) => frame.log('agents', message),
  })
  return {
    agentSpecs,
    gitHubImports: new GitHubImports({ ...dependencies, placement, agentSpecs, locateAgentsFolder }),
    gitHubToken: new GitHubToken({
      secrets: shell.system.secrets,
      locateFile: () => accounts.getAccountTarvioPath('github-token.json'),
    }),
  }
}

type ImportPages = ServedPages &
  ReturnType<typeof createImportServices> &
  Pick<ChatServices, 'tarvioEngine'> &
  Pick<Dependencies, 'agentManager' | 'programs'>

export function serveImportPages(services: ImportPages): void {
  const { frame, pageCalls, tarvioEngine } = services
  answerImportRequests(pageCalls, {
    ...services,
    getActiveOrgId: () => tarvioEngine.getActiveOrgIdHint(),
    logMain: frame.logMain,
  })
}
