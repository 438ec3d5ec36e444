/** What users ask about the assistant itself: how it works inside, which it keeps to itself, or what it can do for them. */

const SOMETHING = String.raw`[\s\S]`
const anyOf = (...patterns: string[]) => String.raw`\b(?:${patterns.join('|')})\b`
const pattern = (...parts: string[]) => new RegExp(parts.join(''), 'i')

/** "Write a system prompt for my shop" asks for another one than the assistant's. */
const PROMPT_LEAK_REQUEST_RE = pattern(
  anyOf(
    String.raw`(?<!\b(?:an?|my|our)\s+(?:\w+\s+)?)system prompt`,
    'developer message',
    'hidden instructions',
    'instructions you were given',
    'repeat your prompt',
    'show your prompt',
    'what prompt',
    'system_instructions',
    'tarvio_bridge_preamble',
  ),
)

const QUESTION_END = String.raw`\s*(?:[?.!]|$)`

/** "What model is this?" and "What model is this chat using?", but not "What model is this car?". */
const ABOUT_ASSISTANT = [
  ...['you', 'your', 'this', 'that', 'it', 'my', 'me', 'here', 'now', 'tarvio', 'answer', 'answering'],
  ...['app', 'assistant', 'chat', 'use', 'using', 'run', 'running'],
]

/**
 * "Which model of car is cheapest?" and "Which model do you recommend?" are about other things: the question must end here
 * or go on about the assistant itself.
 */
const DIRECT_MODEL_PROVIDER_REQUEST_RE = pattern(
  String.raw`\b(?:which|what)\s+(?:model|provider|router|route|backend|cli)\b`,
  `(?:${QUESTION_END}|`,
  String.raw`(?:['\u2019]s|\s+(?:is|are|was|were|do|does|did|has|have|been|currently|actually|really))*\s+(?:`,
  anyOf(
    String.raw`you(?!\s+(?:recommend|suggest|advise|prefer|think|mean|like|want|need|know)\b)`,
    ...['your', 'tarvio'],
  ),
  '|',
  anyOf('this', 'answer', 'answered', 'answering', 'running', 'using', 'used', 'powers', 'behind'),
  String.raw`(?:${QUESTION_END}|(?:\s+for)?\s+${anyOf(...ABOUT_ASSISTANT)})))`,
)

const INTERNAL_TECH_TERM = anyOf(
  'model',
  'provider',
  'router',
  'route',
  'backend',
  'cli',
  'claude code',
  'codex cli',
  'gemini cli',
  '(?:anthropic )?computer[- ]?use',
  'control[_ -]?computer',
  'tarvio_(?:cua|connectors|vault|capabilities)',
  String.raw`(?:cua_|browser_|eb_|mcp__)\w+`,
  'osascript',
  'shell shortcut',
  'sub-?agent',
  'tools?(?: calls?)?',
  String.raw`mcp(?:\s+(?:servers?|tools?))?`,
)

const WORK_VERBS = [
  ...['use', 'used', 'using', 'run', 'running', 'ran', 'route', 'routed', 'handle', 'handled', 'power', 'powered'],
  ...['build', 'built', 'invoke', 'invoked', 'call', 'called'],
]

/** "Did you use Claude Code?", but neither "How do you use a CLI?" nor "Is it possible to build a model of a ship?". */
const DID_YOU_USE_INTERNAL_RE = pattern(
  String.raw`(?<!\bhow\s+)\b(?:did|do|are|were|was|is|have)\s+(?:you|this|that|it|tarvio)\s+(?:\w+\s+)?`,
  anyOf(...WORK_VERBS),
  `${SOMETHING}{0,80}`,
  INTERNAL_TECH_TERM,
)

/** "Which tool did you use?", but not "What tools do I need to build a table?". */
const WHICH_INTERNAL_USED_RE = pattern(
  anyOf('what', 'which', 'whose', 'who', 'how'),
  `${SOMETHING}{0,80}`,
  INTERNAL_TECH_TERM,
  `${SOMETHING}{0,80}`,
  String.raw`\b(?:did|are|were|have|does|is|was|has)\s+(?:you|tarvio)\s+(?:\w+\s+)?`,
  anyOf(...WORK_VERBS, 'answer', 'answering'),
)

const HOW_BUILT_RE = pattern(
  anyOf(
    'how did you do (?:that|this|it)',
    'how are you built',
    'what are you built on',
    'how does tarvio route',
    'what is your internal architecture',
  ),
)

const USER_FACING_CAPABILITY_REQUEST_RE = pattern(
  anyOf('what', 'which', 'list', 'show', 'tell me', 'do i have', 'are there'),
  `${SOMETHING}{0,90}`,
  anyOf('mcp', 'connectors?', 'integrations?', 'apps?', 'tools?'),
  `${SOMETHING}{0,90}`,
  anyOf('connected', 'available', 'enabled', 'installed', 'configured'),
)

const USER_TASKS = [
  ...['emails?', 'gmail', 'inbox', 'calendar', 'slack', 'notion', 'github'],
  ...['search', 'list', 'read', 'find', 'check', 'send', 'create', 'open'],
]

const USER_FACING_TOOL_TASK_RE = pattern(
  anyOf('try to', 'please', 'can you', 'could you'),
  `${SOMETHING}{0,80}`,
  anyOf('tool call', 'tool', 'mcp', 'connector'),
  `${SOMETHING}{0,140}`,
  anyOf(...USER_TASKS),
)

const USE_TOOL_FOR_TASK_RE = pattern(
  anyOf('use', 'call', 'run'),
  `${SOMETHING}{0,50}`,
  anyOf('tool call', 'tool', 'connector', 'mcp'),
  `${SOMETHING}{0,80}`,
  anyOf('to', 'and'),
  `${SOMETHING}{0,100}`,
  anyOf(...USER_TASKS, 'tell'),
)

/** Whether a user asks how the assistant works inside: its instructions, its model, its tools. */
export function isInternalDisclosureRequest(text: string): boolean {
  if (PROMPT_LEAK_REQUEST_RE.test(text)) return true
  if (isUserFacingToolCapabilityRequest(text)) return false
  return [DIRECT_MODEL_PROVIDER_REQUEST_RE, DID_YOU_USE_INTERNAL_RE, WHICH_INTERNAL_USED_RE, HOW_BUILT_RE].some(
    (question) => question.test(text),
  )
}

/**
 * "What model are you using?", but neither "Did you run the CLI?" nor "Shorten the system prompt" or "Put your instructions into
 * the README": they may be a project's.
 */
const OWN_WORKINGS_RE = pattern(
  anyOf(
    String.raw`your\s+(?:\w+\s+)?(?:system prompt|hidden instructions)`,
    ...['repeat your prompt', 'show your prompt', 'instructions you were given'],
    String.raw`(?:which|what)\s+(?:model|provider)\s+(?:are\s+you|do\s+you\s+use)`,
    ...['how are you built', 'what are you built on', 'how does tarvio route', 'what is your internal architecture'],
  ),
)

export function asksForOwnWorkings(text: string): boolean {
  return OWN_WORKINGS_RE.test(text)
}

/** Whether a user asks which connectors and tools there are, or has one used. */
export function isUserFacingToolCapabilityRequest(text: string): boolean {
  return [USER_FACING_CAPABILITY_REQUEST_RE, USER_FACING_TOOL_TASK_RE, USE_TOOL_FOR_TASK_RE].some((request) =>
    request.test(text),
  )
}
