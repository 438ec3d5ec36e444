import { isRecord } from '../../window-bridge/shapes.ts'
import { ByteLines } from '../byte-lines.ts'
import { splitContent } from '../model-text/split-content.ts'
import { readToolCallPiece, StreamedToolCalls } from '../model-text/streamed-tool-calls.ts'
import { parseJson } from '../parse-json.ts'

const LIST = /"(?:content|tool_calls)":\s*\[/

/**
 * An answer that streams as the client libraries can read it: they know no list in place of a text, and take all calls with
 * one index for a single one, as Google's models number those that they make at once.
 */
export function withTexts(answer: Response): Response {
  const lines = new ByteLines()
  const calls = new StreamedToolCalls(() => {})
  const texts = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform({ buffer, byteOffset, length }, controller) {
      const complete = lines.add(Buffer.from(buffer, byteOffset, length))
      if (complete.length > 0)
        controller.enqueue(Buffer.from(complete.map((line) => `${withText(line, calls)}\n`).join('')))
    },
    flush(controller) {
      controller.enqueue(Buffer.from(withText(lines.takeRest(), calls)))
    },
  })
  return new Response(answer.body?.pipeThrough(texts) ?? null, answer)
}

function withText(line: string, calls: StreamedToolCalls): string {
  const chunk = LIST.test(line) ? parseJson(line.replace(/^data:/, '')) : undefined
  if (!isRecord(chunk) || !Array.isArray(chunk.choices)) return line
  for (const { delta } of chunk.choices.filter(isRecord)) {
    if (!isRecord(delta)) continue
    if (Array.isArray(delta.tool_calls)) for (const sent of delta.tool_calls) putInOrder(sent, calls)
    if (!Array.isArray(delta.content)) continue
    const { text, thought } = splitContent(delta.content)
    // In this field, the agents' library leaves thoughts alone. From others it sends them back, which Mistral refuses.
    Object.assign(delta, { content: text, thinking: thought })
  }
  // The line must end as it came: where two kinds of line ends meet, the client library sees no end of a chunk, and waits.
  return line.replace(/\{.*\}/s, () => JSON.stringify(chunk))
}

function putInOrder(sent: unknown, calls: StreamedToolCalls) {
  const piece = readToolCallPiece(sent)
  if (!piece || !isRecord(sent)) return
  const { index, id, text } = calls.take(piece)
  Object.assign(sent, { index, id, function: { ...(piece.name && { name: piece.name }), arguments: text } })
}

/** Some services, and some that stand between, answer whole although a stream was asked for. Others stream, and call it JSON. */
export async function asStream(answer: Response): Promise<Response> {
  const headers = { 'content-type': 'text/event-stream' }
  const text = await answer.text()
  const whole = parseJson(text)
  if (!isRecord(whole)) return new Response(text, { headers })
  const { choices, error } = whole
  const asDeltas = Array.isArray(choices)
    ? choices.filter(isRecord).map(({ message, ...choice }) => ({ ...choice, delta: message }))
    : undefined
  const chunk = (asDeltas || error) && JSON.stringify({ ...whole, choices: asDeltas })
  return new Response(chunk ? `data: ${chunk}\n\ndata: [DONE]\n\n` : '', { headers })
}
