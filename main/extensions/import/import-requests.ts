/** What the pages ask about specs of agents and about agents on GitHub. */
import type { GitHubAccess, ReimportResult } from '../../../window-bridge/github-imports.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AgentManager } from '../../agents/manager/agent-manager.ts'
import type { AnswerRequest, AnswerWindowRequest } from '../../app/page-calls.ts'
import { pushToWindow } from '../../app/page-pushes.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { AgentSpecs } from '../agent-specs/agent-specs.ts'
import type { GitHubImports } from './github-imports.ts'
import type { GitHubToken } from './github-token.ts'
import { discoverAgentsInRepo } from './team/team-discovery.ts'

type Dependencies = {
  agentSpecs: AgentSpecs
  gitHubImports: GitHubImports
  gitHubToken: GitHubToken
  agentManager: Pick<AgentManager, 'getAgentConfig'>
  programs: LocalPrograms
  /** The organisation that the user looks at. */
  getActiveOrgId: () => string | null
  sendToMainWindow: PushToPages
  logMain: (message: string) => void
}

const DONE = { ok: true } as const

type Answers = { answer: AnswerRequest; answerWindow: AnswerWindowRequest }

export function answerImportRequests({ answer, answerWindow }: Answers, dependencies: Dependencies): void {
  const { agentSpecs, gitHubImports, gitHubToken, programs, sendToMainWindow, logMain } = dependencies
  const orgId = () => dependencies.getActiveOrgId() ?? undefined
  const tokenFor = ({ token, useStoredToken }: GitHubAccess) =>
    token?.trim() || (useStoredToken === false ? null : gitHubToken.getGitHubToken())
  const onStatus = (status: Parameters<Parameters<GitHubImports['importAgentFromGitHub']>[1]['onStatus']>[0]) =>
    sendToMainWindow('tarvio:agent-github-import-status', status)

  // ---- specs

  answer('tarvio:agent-marketplace-validate', ({ config }) => {
    logMain(`IPC AGENT_MARKETPLACE_VALIDATE: ${nameOf(config) ?? '(unknown)'}`)
    return agentSpecs.validateAgentSpec(config)
  })
  answer('tarvio:agent-marketplace-import', async ({ config, allowMissingConnectors }) => {
    logMain(`IPC AGENT_MARKETPLACE_IMPORT: ${nameOf(config) ?? '(unknown)'}`)
    try {
      return await agentSpecs.importAgentSpec(config, { allowMissingConnectors, orgId: orgId() })
    } catch (error) {
      return { ok: false as const, error: errorMessage(error), missingConnectors: [] }
    }
  })
  answer('tarvio:agent-marketplace-export', ({ agentId }) => {
    logMain(`IPC AGENT_MARKETPLACE_EXPORT: ${agentId}`)
    const config = agentSpecs.exportAgentSpec(agentId)
    return config ? { ok: true as const, config } : { ok: false as const, error: 'Agent not found' }
  })
  answer('tarvio:agent-marketplace-reimport', async (request) => {
    const { agentId, useCached = false, githubToken, useStoredToken } = request
    logMain(`IPC AGENT_MARKETPLACE_REIMPORT: ${agentId} (useCached=${useCached})`)
    const token = tokenFor({
      ...(githubToken && { token: githubToken }),
      ...(useStoredToken === false && { useStoredToken }),
    })
    return reimport(agentId, { useCached, token, orgId: orgId(), onStatus }, dependencies).catch((error) => ({
      ok: false as const,
      error: errorMessage(error),
    }))
  })

  // ---- GitHub

  answer('tarvio:agent-github-import', (request) => {
    const { url, confirmationTokens } = request
    logMain(`IPC AGENT_GITHUB_IMPORT: ${url}`)
    const options = { token: tokenFor(request), orgId: orgId(), confirmationTokens, onStatus }
    return gitHubImports.importAgentFromGitHub(url, options)
  })
  answer('tarvio:agent-github-discover', (request) => {
    logMain(`IPC AGENT_GITHUB_DISCOVER: ${request.url}`)
    return discoverAgentsInRepo({ url: request.url, ref: request.ref, token: tokenFor(request) }, programs)
  })
  answerWindow('tarvio:agent-github-team-import', (from, request) => {
    logMain(`IPC AGENT_GITHUB_TEAM_IMPORT: ${request.url} (${request.selectedAgentIds.length} selected)`)
    return gitHubImports.importAgentTeamFromGitHub(request, {
      token: tokenFor(request),
      orgId: orgId(),
      onStatus: (status) => pushToWindow(from, 'tarvio:agent-github-team-import-status', status),
    })
  })
  answer('tarvio:settings-github-token-set', ({ token }) => {
    gitHubToken.setGitHubToken(token)
    return DONE
  })
  answer('tarvio:settings-github-token-has', () => ({ hasToken: gitHubToken.getGitHubToken() !== null }))
  answer('tarvio:settings-github-token-clear', () => {
    gitHubToken.clearGitHubToken()
    return DONE
  })
}

type ReimportOptions = Omit<Parameters<GitHubImports['importAgentFromGitHub']>[1], 'confirmationTokens'> & {
  useCached: boolean
}

/** Makes another agent of what an imported one was made from, as it is now or as it was then. */
async function reimport(
  agentId: string,
  { useCached, ...options }: ReimportOptions,
  { agentManager, agentSpecs, gitHubImports }: Dependencies,
): Promise<ReimportResult> {
  const config = agentManager.getAgentConfig(agentId)
  if (!config) return { ok: false, error: `Agent ${agentId} not found.` }
  const { importedFromUrl: sourceUrl } = config
  const cached = agentSpecs.readImportedAgentSpec(agentId)
  if (sourceUrl && !useCached) {
    const wantedAgent = nameOf(cached) ?? config.name // as it came: the user may have renamed it
    const made = await gitHubImports.importAgentFromGitHub(sourceUrl, { ...options, wantedAgent })
    const { missingConnectors } = made
    if (!made.ok) return { ok: false, error: made.error, canFallback: cached !== null, missingConnectors }
    return {
      ok: true,
      newAgentId: made.agentId,
      newAgentName: made.agentName,
      latest: true,
      sourceUrl,
      missingConnectors,
    }
  }
  if (!cached) {
    return { ok: false, error: 'No import source available — this agent has no source URL and no cached spec.' }
  }
  const { orgId } = options
  // One of a team on GitHub has no address, but waits until the user has run it; so does what is made of it.
  const isFromStranger = sourceUrl !== undefined || config.status === 'stopped'
  const made = await agentSpecs.importAgentSpec(cached, {
    allowMissingConnectors: true,
    orgId,
    sourceUrl,
    isFromStranger,
    mayDeleteAgents: !isFromStranger && config.permissions.canDeleteAgents,
  })
  const { missingConnectors } = made
  if (!made.ok) return { ok: false, error: made.error, missingConnectors }
  return {
    ok: true,
    newAgentId: made.agentId,
    newAgentName: made.agentName,
    latest: false,
    sourceUrl,
    missingConnectors,
  }
}

function nameOf(spec: unknown): string | undefined {
  return isRecord(spec) && isText(spec.name) && spec.name ? spec.name : undefined
}
