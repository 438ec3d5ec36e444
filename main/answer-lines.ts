/** The lines of an HTTP answer as they arrive, without the blank ones. */
export async function* linesOf(answer: Response): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const chunk of answer.body ?? []) {
    const lines = (rest + decoder.decode(chunk, { stream: true })).split(/\r?\n/)
    rest = lines.pop()!
    yield* lines.filter((line) => line.trim())
  }
  if (rest.trim()) yield rest
}
