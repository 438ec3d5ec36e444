/** Runs the vault's server for the account that is signed in; a switch of accounts stops it and starts it again. */
import { errorMessage } from '../../window-bridge/result.ts'
import type { MemoryService } from '../memory/index.ts'
import type { VaultLint } from './lint/vault-lint.ts'
import { registerReadMethods } from './read-methods.ts'
import { VaultRpcServer } from './vault-rpc-server.ts'
import { getVaultRpcSocketPath, isVaultMcpEnabled } from './vault-settings.ts'
import { registerWriteMethods } from './write-methods.ts'

type Dependencies = {
  /** Called at each start; the server keeps the answer until it stops. */
  memoryService: () => MemoryService
  vaultLint: VaultLint
  environment: NodeJS.ProcessEnv
  homeFolder: string
  /** Milliseconds that a change of the system's clock does not touch. */
  steadyNow: () => number
  log: (message: string) => void
}

export class VaultRpc {
  readonly #dependencies: Dependencies
  #server: VaultRpcServer | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async startVaultRpc(): Promise<void> {
    const { memoryService, vaultLint, environment, homeFolder, steadyNow, log } = this.#dependencies
    if (!isVaultMcpEnabled(environment)) return log('[vault-rpc] disabled via TARVIO_VAULT_MCP_ENABLED=false')
    const former = this.#server
    if (former && !former.getMemoryService().closed) return // a sign-in was quicker than the start of the app
    const server = new VaultRpcServer({
      memoryService: memoryService(),
      socketPath: getVaultRpcSocketPath(environment, homeFolder),
      steadyNow,
      log,
    })
    registerReadMethods(server, log)
    registerWriteMethods(server, log)
    server.registerMethod('vault.lint', () => vaultLint(server.getMemoryService()))
    this.#server = server
    await former?.stop() // it was started while the account was being left
    if (this.#server !== server) return
    try {
      await server.start()
    } catch (error) {
      if (this.#server === server) this.#server = undefined
      log(`[vault-rpc] failed to start: ${errorMessage(error)}`)
    }
  }

  async stopVaultRpc(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    await server?.stop()
  }
}
