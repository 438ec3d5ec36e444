/** The messages of the Model Context Protocol, which are those of JSON-RPC 2.0. */
import { isRecord } from '../../../window-bridge/shapes.ts'

export type JsonRpcMessage = {
  jsonrpc: '2.0'
  id?: string | number | null
  method?: string
  params?: unknown
  result?: unknown
  error?: unknown
}

const MAX_DATA_LENGTH = 300

/** What came may be one message or several. Whatever is none is left out. */
export function readJsonRpcMessages(payload: unknown): JsonRpcMessage[] {
  return (Array.isArray(payload) ? payload : [payload]).filter(isJsonRpcMessage)
}

function isJsonRpcMessage(value: unknown): value is JsonRpcMessage {
  return isRecord(value) && value['jsonrpc'] === '2.0' && ('method' in value || 'result' in value || 'error' in value)
}

export function formatJsonRpcError(error: unknown): string {
  if (!isRecord(error)) return String(error)
  const message = String(error['message'])
  if (error['data'] === undefined) return message
  return `${message} (${JSON.stringify(error['data']).slice(0, MAX_DATA_LENGTH)})`
}
