/** Server-sent events, as MCP servers use them to send one message after another. */

export type SseEvent = { event: string; data: string; id: string | null }

/** Events are handled one after the other. A read that is called off ends quietly, as if the stream had. */
export async function readSseStream(
  { body }: Response,
  onEvent: (event: SseEvent) => unknown,
  signal?: AbortSignal,
): Promise<void> {
  if (!body) throw new Error('Response body is empty')
  const decoder = new TextDecoder()
  const blocks = new SseBlocks()
  const handle = async (text: string) => {
    for (const block of blocks.add(text)) {
      const event = parseSseBlock(block)
      if (event) await onEvent(event)
    }
  }
  try {
    for await (const bytes of body) await handle(decoder.decode(bytes, { stream: true }))
    await handle(decoder.decode())
  } catch (error) {
    if (!signal?.aborted) throw error
  }
  await handle('\n\n') // ends a block that the stream has left open
}

/** Cuts a text that comes in pieces at its blank lines. Each piece is looked at once, however long a block grows. */
class SseBlocks {
  #lines: string[] = []
  #line = ''
  #endsWithReturn = false

  add(text: string): string[] {
    if (!text) return []
    const blocks: string[] = []
    // The line feed that follows a carriage return belongs to it, also in the next piece.
    const rest = this.#endsWithReturn && text.startsWith('\n') ? text.slice(1) : text
    this.#endsWithReturn = text.endsWith('\r')
    const [first = '', ...others] = rest.split(/\r\n|\r|\n/)
    this.#line += first
    for (const next of others) {
      if (this.#line) this.#lines.push(this.#line)
      else if (this.#lines.length > 0) blocks.push(this.#lines.splice(0).join('\n'))
      this.#line = next
    }
    return blocks
  }
}

/** null for a blank text. */
function parseSseBlock(text: string): SseEvent | null {
  if (!text.trim()) return null
  let event = 'message'
  let id: string | null = null
  const data: string[] = []
  for (const line of text.split('\n')) {
    if (!line || line.startsWith(':')) continue
    const colon = line.indexOf(':')
    const field = colon === -1 ? line : line.slice(0, colon)
    const value = colon === -1 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (field === 'event') event = value || 'message'
    else if (field === 'data') data.push(value)
    else if (field === 'id') id = value
  }
  return { event, data: data.join('\n'), id }
}
