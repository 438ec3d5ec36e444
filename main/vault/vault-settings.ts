import { join } from 'node:path'

/** One socket for each user of the computer, whichever account of Tarvio is signed in. */
export function getVaultRpcSocketPath(environment: NodeJS.ProcessEnv, homeFolder: string): string {
  const usual = join(homeFolder, '.tarvio', 'vault-mcp.sock')
  // Windows has no socket files, only names of pipes.
  const path = process.platform === 'win32' ? `\\\\.\\pipe\\${usual.replace(/[\\/:]+/g, '-')}` : usual
  return environment.TARVIO_VAULT_SOCKET_PATH || path
}

/** On, unless the user has switched it off. */
export function isVaultMcpEnabled(environment: NodeJS.ProcessEnv): boolean {
  return environment.TARVIO_VAULT_MCP_ENABLED !== 'false'
}
