/** What the app uses of the vault. The vault's MCP server runs in a process of its own, which loads only that. */
export { createVaultLint } from './lint/vault-lint.ts'
export { VaultRpc } from './vault-rpc.ts'
export { isVaultMcpEnabled } from './vault-settings.ts'
