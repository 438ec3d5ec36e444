/** What the app uses of the vault. Coding CLIs start its MCP server, which loads nothing but itself. */
export { createVaultLint } from './lint/vault-lint.ts'
export { VaultRpc } from './vault-rpc.ts'
