/** What services accept of the tool calls that a conversation holds: OpenAI's rules for names, and for ids those of Mistral. */
const CALL_ID = /^[a-z0-9]{9}$/i
const TOOL_NAME = /^[\w-]{1,64}$/
const MAX_TOOL_NAME_LENGTH = 64

/** Some servers number the calls of each round afresh, and others want each id once in a conversation. */
export function uniqueCallId(id: string, taken: Set<string>): string {
  let unique = CALL_ID.test(id) ? id : numberedId(taken.size)
  for (let number = taken.size; taken.has(unique); number++) unique = numberedId(number)
  taken.add(unique)
  return unique
}

function numberedId(number: number): string {
  return `call${String(number).padStart(5, '0')}`
}

/** Models also call tools that there are not. */
export function acceptedToolName(name: string): string {
  return TOOL_NAME.test(name) ? name : name.replace(/[^\w-]+/g, '_').slice(0, MAX_TOOL_NAME_LENGTH) || 'tool'
}
