/**
 * Every request to Ollama's port goes through here, and whoever runs Ollama's own program asks `isOllamaForeign` first. Another
 * user who listens there could read the chat and answer with tool calls.
 */
import { ForeignPortError, isPortForeign, requireOwnPort } from '../../own-port.ts'

const OLLAMA_PORT = 11434

export const FOREIGN_OLLAMA_TEXT = new ForeignPortError(OLLAMA_PORT).message

export async function ollamaFetch(...request: Parameters<typeof fetch>): Promise<Response> {
  await requireOwnPort(OLLAMA_PORT)
  return fetch(...request)
}

export function isOllamaForeign(): Promise<boolean> {
  return isPortForeign(OLLAMA_PORT)
}
