/**
 * Some models write a call twice into one answer: a mail would go out twice, and an order be placed again. A video costs
 * dollars; several pictures of one kind may be meant.
 */
const ACTS = new Set(
  'send reply forward post publish message notify create add order buy pay book transfer video'.split(' '),
)
const CHANGES = ['POST', 'PUT', 'PATCH', 'DELETE']

export const DONE_ONCE =
  'Not carried out again: the same call stands before this one in your answer, and its result counts for both.'

/** Of one answer. To read or to press a key twice may be meant. */
export class ActsOfAnswer {
  readonly #calls = new Set<string>()

  isRepeated(name: string, args: object): boolean {
    const tool = name === 'use_mcp_tool' && 'name' in args ? String(args.name) : name
    const words = tool.split(/[^a-zA-Z]+|(?<=[a-z])(?=[A-Z])/)
    const isChange = 'method' in args && CHANGES.includes(String(args.method).toUpperCase())
    const isAct = words.some((word) => ACTS.has(word.toLowerCase())) && !/keys?$/i.test(tool) // as in `send_keys`
    if (!isChange && !isAct) return false
    const call = JSON.stringify([name, args])
    const isRepeated = this.#calls.has(call)
    this.#calls.add(call)
    return isRepeated
  }
}
