import { errorMessage } from '../../window-bridge/result.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { OLLAMA_ADDRESS } from '../providers/builtin-providers.ts'
import type { OllamaDaemon } from '../providers/ollama/ollama-daemon.ts'
import { ollamaFetch } from '../providers/ollama/ollama-fetch.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'
import type { Attempt } from './attempt.ts'

const ANSWER_TIMEOUT_MS = 2_000

type Dependencies = {
  programs: LocalPrograms
  ollamaDaemon: OllamaDaemon
  providerManager: ProviderManager
  attempt: Attempt
  log: (message: string) => void
}

export async function startOllama({ ollamaDaemon, attempt, log }: Dependencies): Promise<void> {
  await attempt('[ollama] Daemon startup error', async () => {
    if (!(await ollamaDaemon.ensureOllamaDaemon())) {
      log('[ollama] Daemon failed to start — Y4 will fall back to GPT 5.4 mini')
      return
    }
    log('[ollama] Daemon ready')
    ollamaDaemon.pullOllamaCloudModels().catch(() => {})
    ollamaDaemon.refreshOllamaProviderModels().catch(() => {})
  })
}

/** Starts the daemon again when it no longer answers; any answer counts. Does nothing where there is no Ollama. */
export async function reviveOllama({ programs, ollamaDaemon, providerManager }: Dependencies): Promise<void> {
  if (!programs.find('ollama')) return
  try {
    const answer = await ollamaFetch(`${OLLAMA_ADDRESS}/api/version`, {
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    })
    await answer.body?.cancel()
    return
  } catch {
    console.log('[ollama] Daemon health check failed, attempting restart')
  }
  try {
    if (!(await ollamaDaemon.ensureOllamaDaemon())) return
    providerManager.reportSuccess('tarvio-ollama')
    console.log('[ollama] Daemon restarted via health check, cleared rate limit')
    await ollamaDaemon.refreshOllamaProviderModels()
  } catch (error) {
    console.log(`[ollama] Daemon restart failed: ${errorMessage(error)}`)
  }
}
