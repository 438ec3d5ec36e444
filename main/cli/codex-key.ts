import type { CliSignIns } from '../programs/cli-sign-ins.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getApiKeyForType'>
  signIns: CliSignIns
  environment: NodeJS.ProcessEnv
}

/** As whom Codex works: with the user's key for OpenAI, else as the account that is signed in to it. */
export class CodexKey {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  canSignIn(): boolean {
    return this.#find() !== '' || this.#dependencies.signIns.codex().authenticated
  }

  /** Older versions read the first variable, newer ones only the second. */
  environment(): NodeJS.ProcessEnv {
    const key = this.#find() || undefined
    return { OPENAI_API_KEY: key, CODEX_API_KEY: key }
  }

  #find(): string {
    const { providerManager, signIns, environment } = this.#dependencies
    const isOnlyKey = signIns.codex().source === 'OPENAI_API_KEY'
    return providerManager.getApiKeyForType('openai') || (isOnlyKey ? environment['OPENAI_API_KEY'] : '') || ''
  }
}
