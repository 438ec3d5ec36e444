/** Checks what callers of the vault send, before anything is read or written. */
import type { MemoryScope } from '../../window-bridge/memory.ts'
import { VAULT_RPC_ERROR_CODES, VaultRpcError } from './rpc-errors.ts'

export type VaultParams = Record<string, unknown>

const MEMORY_SCOPES = ['agent', 'department', 'section', 'global', 'user'] as const satisfies MemoryScope[]
/** Memories of agents and departments are theirs to write. */
const ALLOWED_WRITE_SCOPES = ['user', 'global'] as const
type WriteScope = (typeof ALLOWED_WRITE_SCOPES)[number]

export function readScope(params: VaultParams, field: string): MemoryScope {
  const scope = MEMORY_SCOPES.find((name) => name === params[field])
  if (!scope) throw invalid(`${field} must be one of: ${MEMORY_SCOPES.join(', ')}`)
  return scope
}

/** `rule` says what is allowed; the allowed scopes follow it. */
export function readWriteScope(scope: unknown, rule: string): WriteScope {
  const allowed = ALLOWED_WRITE_SCOPES.find((name) => name === scope)
  if (allowed) return allowed
  throw new VaultRpcError(VAULT_RPC_ERROR_CODES.SCOPE_DENIED, `${rule}: ${ALLOWED_WRITE_SCOPES.join(', ')}`)
}

export function readText(params: VaultParams, field: string): string {
  const text = params[field]
  if (typeof text !== 'string' || text === '') throw invalid(`${field} must be a non-empty string`)
  return text
}

export function invalid(message: string): VaultRpcError {
  return new VaultRpcError(VAULT_RPC_ERROR_CODES.INVALID_PARAMS, message)
}
