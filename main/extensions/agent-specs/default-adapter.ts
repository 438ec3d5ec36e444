/** What an imported agent runs on: the first that the user has. */
import type { CliSignIns } from '../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { AgentAdapterType } from '../../providers/agent-models.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'

export type AdapterPick = { adapterType?: AgentAdapterType; model?: string }

export type AdapterDependencies = {
  programs: Pick<LocalPrograms, 'findWithLoginShell'>
  signIns: Pick<CliSignIns, 'codex' | 'isSignedOutOfClaude'>
  providerManager: Pick<ProviderManager, 'getApiKeyForType'>
}

/**
 * Tries its three choices in order and returns at the first that fits, so a later program isn't
 * looked up once an earlier one is found. When none fits the pick is empty: the importer then
 * keeps the adapter type of its plan and passes no model.
 */
export async function pickDefaultLocalAdapter(dependencies: AdapterDependencies): Promise<AdapterPick> {
  const { programs, signIns, providerManager } = dependencies
  // A lookup that rejects counts as not found, so the next choice is still tried and the import
  // goes on.
  const isThere = async (program: string) => Boolean(await programs.findWithLoginShell(program).catch(() => null))
  // The wizard installs it for everybody.
  if (!signIns.isSignedOutOfClaude && (await isThere('claude')))
    return { adapterType: 'claude_local', model: 'claude-sonnet-4-6' }
  // The sign-in is checked first, which spares the lookup when there is none.
  if (signIns.codex().authenticated && (await isThere('codex'))) return { adapterType: 'codex_local', model: 'gpt-5.4' }
  return providerManager.getApiKeyForType('openai') ? { adapterType: 'openai_inprocess', model: 'gpt-5.4' } : {}
}
