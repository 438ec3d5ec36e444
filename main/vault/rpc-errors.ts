/** How the vault says why it refused a call; server and client share the codes. */
export const VAULT_RPC_ERROR_CODES = {
  METHOD_NOT_FOUND: -32601,
  PARSE_ERROR: -32700,
  ECONNREFUSED: -32001,
  INVALID_PARAMS: -32002,
  TIMEOUT: -32003,
  SCOPE_DENIED: -32004,
  NOT_FOUND: -32005,
  RATE_LIMITED: -32006,
  INTERNAL: -32010,
} as const

/** Thrown by an operation to choose the code of its reply. */
export class VaultRpcError extends Error {
  override name = 'VaultRpcError'
  readonly code: number

  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

/** What the caller in the other process gets. */
export class VaultRpcClientError extends VaultRpcError {
  override name = 'VaultRpcClientError'
}
