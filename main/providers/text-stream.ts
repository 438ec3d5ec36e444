import { isRecord } from '../../window-bridge/shapes.ts'
import { ByteLines } from '../byte-lines.ts'
import { splitContent } from '../model-text/split-content.ts'
import { parseJson } from '../parse-json.ts'

const LIST = /"content":\s*\[/

/** An answer that streams, with a text wherever a service sends a list: the client libraries know texts alone. */
export function withTexts(answer: Response): Response {
  const lines = new ByteLines()
  const texts = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform({ buffer, byteOffset, length }, controller) {
      const complete = lines.add(Buffer.from(buffer, byteOffset, length))
      if (complete.length > 0) controller.enqueue(Buffer.from(complete.map((line) => `${withText(line)}\n`).join('')))
    },
    flush(controller) {
      controller.enqueue(Buffer.from(withText(lines.takeRest())))
    },
  })
  return new Response(answer.body?.pipeThrough(texts) ?? null, answer)
}

function withText(line: string): string {
  const chunk = LIST.test(line) ? parseJson(line.replace(/^data:/, '')) : undefined
  if (!isRecord(chunk) || !Array.isArray(chunk.choices)) return line
  for (const { delta } of chunk.choices.filter(isRecord)) {
    if (!isRecord(delta) || !Array.isArray(delta.content)) continue
    const { text, thought } = splitContent(delta.content)
    // In this field, the agents' library leaves thoughts alone. From others it sends them back, which Mistral refuses.
    Object.assign(delta, { content: text, thinking: thought })
  }
  // The line must end as it came: where two kinds of line ends meet, the client library sees no end of a chunk, and waits.
  return line.replace(/\{.*\}/s, () => JSON.stringify(chunk))
}
