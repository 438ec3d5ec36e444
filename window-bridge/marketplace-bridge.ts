import { attempt, type BridgeTransport } from './bridge-transport.ts'

type StoredToken = { useStoredToken?: boolean }

export type MarketplaceBridge = ReturnType<typeof createMarketplaceBridge>

export function createMarketplaceBridge({ request, packingRequest, requestOrNull, subscription }: BridgeTransport) {
  const onTeamImportStatus = subscription('tarvio:agent-github-team-import-status')

  return {
    fetchMarketplace: packingRequest('tarvio:marketplace-fetch', (forceRefresh?: boolean) => ({ forceRefresh })),
    listInstalledPlugins: request('tarvio:marketplace-installed', 0),
    installPlugin: packingRequest(
      'tarvio:marketplace-install',
      (
        repo: string,
        pluginName: string,
        marketplace: string,
        sourcePath: string,
        isSkillMd: boolean,
        installType: string,
        repoUrl: string,
        installCommand: string,
      ) => ({ repo, pluginName, marketplace, sourcePath, isSkillMd, installType, repoUrl, installCommand }),
    ),
    uninstallPlugin: packingRequest('tarvio:marketplace-uninstall', (pluginName: string) => ({ pluginName })),
    listAgentRegistry: packingRequest('tarvio:agent-marketplace-list', (forceRefresh?: boolean) => ({ forceRefresh })),
    validateAgentImport: packingRequest('tarvio:agent-marketplace-validate', (config: unknown) => ({ config })),
    importAgent: packingRequest(
      'tarvio:agent-marketplace-import',
      (config: unknown, options?: { allowMissingConnectors?: boolean }) => ({
        config,
        allowMissingConnectors: options?.allowMissingConnectors,
      }),
    ),
    importAgentFromGitHub: packingRequest(
      'tarvio:agent-github-import',
      (url: string, options?: StoredToken & { token?: string; confirmationTokens?: Record<string, string> }) => ({
        url,
        token: options?.token,
        useStoredToken: options?.useStoredToken,
        confirmationTokens: options?.confirmationTokens,
      }),
    ),
    reImportAgent: packingRequest(
      'tarvio:agent-marketplace-reimport',
      (agentId: string, options?: StoredToken & { useCached?: boolean; githubToken?: string }) => ({
        agentId,
        useCached: options?.useCached,
        githubToken: options?.githubToken,
        useStoredToken: options?.useStoredToken,
      }),
    ),
    discoverGitHubAgents: requestOrNull('discoverGitHubAgents', 'tarvio:agent-github-discover', 1),
    importGitHubTeam: requestOrNull('importGitHubTeam', 'tarvio:agent-github-team-import', 1),
    setGitHubToken: packingRequest('tarvio:settings-github-token-set', (token: string) => ({ token })),
    hasGitHubToken: request('tarvio:settings-github-token-has', 0),
    clearGitHubToken: request('tarvio:settings-github-token-clear', 0),
    exportAgent: packingRequest('tarvio:agent-marketplace-export', (agentId: string) => ({ agentId })),
    getAllLikes: request('tarvio:likes-get-all', 0),
    toggleLike: packingRequest('tarvio:likes-toggle', (itemId: string) => ({ itemId })),
    listSkills: request('skills:list', 0),
    invokeSkill: request('skills:invoke', 2),
    propagateSkill: request('skills:propagate', 1),

    onGitHubImportStatus: subscription('tarvio:agent-github-import-status'),
    onGitHubTeamImportStatus(callback: Parameters<typeof onTeamImportStatus>[0]): () => void {
      const unsubscribe = attempt('onGitHubTeamImportStatus failed:', () => onTeamImportStatus(callback))
      return () => attempt('onGitHubTeamImportStatus removeListener failed:', () => unsubscribe?.())
    },
    onSkillStatus: subscription('tarvio:skill-status'),
  }
}
