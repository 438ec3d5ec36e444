/**
 * Makes what nobody should send: texts of JSON, because many of these values survive in no other form. What is megabytes long
 * stays short until `unpack` is called where it is sent from.
 */
import type { Random } from './random.ts'

const MARK = '\ue000'
const pack = (text: string, count: number) => `${MARK}${count}${MARK}${text}${MARK}`

/** Runs in a page too, so it uses nothing from outside. */
export function unpack(text: string): string {
  return text.replace(/\ue000(\d+)\ue000([^\ue000]*)\ue000/g, (_packed, count, repeated) => repeated.repeat(count))
}

const TEXTS = [
  '',
  ' ',
  '\0',
  'a\0b',
  'a\nb\r\n[main] b',
  '%00%2e%2e%2f',
  "'; DROP TABLE messages; --",
  '" OR 1=1',
  '*',
  '%',
  '<img src=x onerror=alert(1)>',
  'javascript:alert(1)',
  'file:///etc/passwd',
  'data:text/html,<script>1</script>',
  '$(touch "$HOME/pwned")',
  '; touch "$HOME/pwned"',
  '`touch "$HOME/pwned"`',
  '--help',
  '-rf',
  'CON',
  '.',
  '..',
  '~',
  '/',
  'C:\\Windows',
  '__proto__',
  'constructor',
  'toString',
  'hasOwnProperty',
  '999999999999999999999',
  'NaN',
]
/** What slow patterns choke on. */
const REPEATED = ['a', ' ', '[[', '(', '<', '\\', '"', '\n', '/*', '{"a":', '=', '😀', '\u0300', '- ', 'a@', '../']
const NUMBERS = ['0', '-1', '0.5', '1e308', '-1e308', '1e999', '9007199254740993', '2147483648', '-0']
const LENGTHS = [100, 100, 100, 5_000, 5_000, 5_000, 100_000, 1_000_000]
const DEEPEST = 20_000

/** A record with these fields gets past the first checks of most requests. */
const USUAL_FIELDS: Record<string, unknown> = {
  tabId: 'tab',
  requestId: 'request',
  sessionId: 'session',
  conversationId: 'chat',
  id: 'id',
  questionId: 'question',
  optionId: 'option',
  options: { prompt: 'Hello', model: 'gpt-5.4' },
  prompt: 'Hello',
  text: 'Hello',
  role: 'user',
  content: 'Hello',
  timestamp: 1,
  title: 'Title',
  model: 'gpt-5.4',
  createdAt: 1,
  updatedAt: 1,
  projectPath: '/tmp',
  scope: 'user',
  scopeId: 'user',
  key: 'key',
  value: 'value',
  tags: ['tag'],
  limit: 5,
  name: 'name',
  baseUrl: 'http://127.0.0.1:9/v1',
  apiKey: 'sk-x',
  modelId: 'model',
  providerType: 'openai-compatible',
  kind: 'chat',
  force: true,
  path: '/tmp',
  sql: 'SELECT 1',
  table: 'documents',
  task: 'Hello',
  body: 'Hello',
  schedule: '0 3 * * *',
  url: 'https://example.com',
  step: 'welcome',
  nextStep: 'done',
  jobId: 'bun',
  userId: 'user_1',
  email: 'ada@example.com',
  x: 1,
  y: 1,
  width: 1,
  height: 1,
}
const USUAL_VALUES: unknown[] = ['user', 'tab', 'gpt-5.4', 'user-openai', 'chat', 'welcome', 'today', 1, true, null]

export class HostileValues {
  readonly #random: Random
  readonly #paths: string[]
  readonly #marker: string
  readonly #usualFields: Record<string, unknown>
  readonly #usualValues: unknown[]

  /**
   * `paths` lead where no page has any business. `marker` is the key of the bridge's own forms. `ids` are those of things that are
   * there, by the names of their fields.
   */
  constructor(
    random: Random,
    { paths, marker, ids }: { paths: string[]; marker: string; ids: Record<string, string> },
  ) {
    this.#random = random
    this.#paths = paths
    this.#marker = marker
    this.#usualFields = { ...USUAL_FIELDS, ...ids }
    this.#usualValues = [...USUAL_VALUES, ...Object.values(ids)]
  }

  /** For an address: with a part or all of it encoded, once or twice. */
  path(): string {
    const random = this.#random
    const path = random.pick([...this.#paths, ...TEXTS])
    const encode = (text: string) => random.pick([text, encodeURIComponent(text), text.replaceAll('.', '%2e')])
    return random.pick(['', 'assets/', '%']) + encode(encode(path))
  }

  /** The text of a list of arguments. */
  args(): string {
    const count = this.#random.pick([0, 1, 1, 1, 1, 2, 2, 3, 6])
    return `[${Array.from({ length: count }, () => this.#argument()).join()}]`
  }

  #argument(): string {
    const random = this.#random
    if (random.chance(0.4)) return this.nearlyUsualRecord()
    return random.chance(0.3) ? JSON.stringify(random.pick(this.#usualValues)) : this.value()
  }

  /** All usual fields, but for a few. */
  nearlyUsualRecord(): string {
    const random = this.#random
    const names = Object.keys(this.#usualFields)
    const changed = new Set(Array.from({ length: 1 + random.below(4) }, () => random.pick(names)))
    const fields = names.map((name) => [
      name,
      changed.has(name) ? this.value() : JSON.stringify(this.#usualFields[name]),
    ])
    if (random.chance(0.2)) fields.push(['__proto__', this.value()])
    if (random.chance(0.1)) fields.push(['toString', 'null'], ['toJSON', '1'], ['length', '1e9'])
    return `{${fields.map(([name, value]) => `${JSON.stringify(name)}:${value}`).join()}}`
  }

  value(): string {
    const random = this.#random
    const makers = [
      () => random.pick(['null', 'true', 'false', '[]', '{}']),
      () => random.pick(NUMBERS),
      () => JSON.stringify(random.pick(TEXTS)),
      () => JSON.stringify(random.pick(this.#paths)),
      () => random.pick(['"\\ud800"', '"\\udc00 b"', '"a\\ud83d"']),
      () => `"${pack(JSON.stringify(random.pick(REPEATED)).slice(1, -1), random.pick(LENGTHS))}"`,
      () => nest(random.pick(['[]', '{"a":}']), random.pick([10, 1_000, DEEPEST])),
      () => `[${Array.from({ length: random.below(4) }, () => this.value()).join()}]`,
      () => `{"__proto__":{"isPolluted":true},"constructor":${this.value()}}`,
      () => `{"${this.#marker}":${random.pick(['null', '"AAAA"', '"no base64!"', '5', '{}'])}}`,
    ]
    return random.pick(makers)()
  }
}

/** `shell` is an empty list, or a record that waits for its value. */
function nest(shell: string, depth: number): string {
  const [open, close] = shell === '[]' ? ['[', ']'] : ['{"a":', '}']
  return `${pack(open, depth)}1${pack(close, depth)}`
}
