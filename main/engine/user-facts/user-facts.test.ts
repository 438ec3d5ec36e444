/*
 * Runs the learning, reading and importing of facts against a ChatMemory in a temporary folder,
 * with a model that is played by the tests. A test queues texts in `replies`; the transport
 * records each request, then hands out the next text or fails when none is left. All shared
 * variables are set anew before each test. Imports go on after their promise has resolved, so
 * those tests let the event loop turn before they look at what was stored.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { MemorySync } from '../../memory/index.ts'
import { buildExternalChannelContext } from '../../messaging/bridge/external-message.ts'
import type { CompletionRequest } from '../../providers/completions/completion-request.ts'
import { ChatMemory } from '../chat-memory.ts'
import type { MainChatMessage, MainChatSession } from '../main-chat-session.ts'
import { MEMORY_HINT_RE } from './extraction-prompts.ts'
import { FactExtraction } from './fact-extraction.ts'
import { readFacts } from './read-facts.ts'
import { UserFacts } from './user-facts.ts'

let folder: string
/**
 * Read at each path lookup, so a test switches accounts by changing it once the memories are
 * closed.
 */
let account: string
let chatMemory: ChatMemory
let extraction: FactExtraction
let facts: UserFacts
let requests: CompletionRequest[]
let replies: string[]
let pushed: string[]
/**
 * Called between a request and its reply, where a test can let something happen meanwhile.
 */
let whileAnswering: () => void
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-facts-'))
  account = 'user_A'
  requests = []
  replies = []
  pushed = []
  whileAnswering = () => {}
  const common = { now: Date.now, log: () => {} }
  chatMemory = new ChatMemory({
    accounts: { getAccountTarvioPath: (...segments) => join(folder, account, ...segments) },
    memorySync: new MemorySync(common),
    ...common,
  })
  // The order matters: a request is recorded before anything can fail, so failed ones count too,
  // and the signal is checked after whileAnswering, so memories closed there abort the call before
  // a reply is taken.
  const completionTransport = {
    async resilientCompletion(request: CompletionRequest) {
      requests.push(request)
      await nextTurn()
      whileAnswering()
      request.signal?.throwIfAborted()
      const content = replies.shift()
      if (content === undefined) throw new Error('no provider')
      return { response: { choices: [{ message: { content } }] } as never, model: request.model, providerId: 'x' }
    },
  }
  // No model has a client here, so pickExtractionModel falls through to its fixed name.
  const providerManager = { getClient: () => null }
  extraction = new FactExtraction({ providerManager, completionTransport, chatMemory, log: common.log })
  facts = new UserFacts({
    chatMemory,
    organisationMemories: {
      // A getter, so that the memories open at the moment of use are taken, not those of the
      // setup.
      get memoryService() {
        return chatMemory.userMemory
      },
    },
    completionTransport,
    broadcastToWindows: (channel, ..._payload) => void pushed.push(channel),
    ...common,
  })
})
// The memories are closed before the folder beneath them is removed.
afterEach(() => {
  chatMemory.close()
  rmSync(folder, { recursive: true })
})

const stored = () => chatMemory.userMemory.list('user', 'user').map(({ key, value }) => [key, value])

/**
 * Apostrophes come straight, curly or not at all. "mythology" begins with "my", but the pattern
 * wants a space and one of its listed words behind it.
 */
const hints = [
  ["I'm allergic to peanuts", true],
  ['Dont forget the milk', true],
  ['I’m allergic to nuts', true],
  ['Please don’t forget the milk', true],
  ['What are MY BRAND colors?', true],
  ['We’ve just moved to Bergen', true],
  ['I no longer eat meat', true],
  ['Hello there, how are you?', false],
  ['Translate this memory: mythology', false],
] as const
test('only messages that sound like a fact about the user cost a question to a model', () => {
  for (const [text, sounds] of hints) assert.equal(MEMORY_HINT_RE.test(text), sounds, text)
})

test('facts are learned from what the user typed, and one that has changed takes the place of the old one', async () => {
  // 20 + 40 × 8 + 11 = 351 characters, below the limit of 500, so the prompt has to carry this
  // fact to its last word.
  const allergies = `User is allergic to ${'pollen, '.repeat(40)}and peanuts`
  facts.writeUserMemory('health:allergies', allergies)
  facts.writeUserMemory('possession:dog', "User's dog\n\nis called Rex")
  // Only the first and third are stored. The second has the same key as the first once that is
  // trimmed and lower-cased, and the first wins because facts are written in reverse. The others
  // fail in turn: a space in the key, 9 characters, 4 characters, no space in plain ASCII, 501
  // characters after trimming, and no record at all.
  const items = [
    { key: ' Preference:Dark-Mode ', value: "User's favourite look is dark" },
    { key: 'preference:dark-mode', value: 'User changed their mind' },
    { key: 'possession:dog', value: "User's dog is called Max" },
    { key: 'bad key:x', value: 'A sentence that is long enough' },
    { key: 'a:short', value: 'two words' },
    { key: 'a:setting', value: 'TRUE' },
    { key: 'a:constant', value: 'A_LONG_CONSTANT' },
    { key: 'a:long', value: 'x '.repeat(251) },
    null,
  ]
  replies = [`\`\`\`json\n${JSON.stringify({ memories: items })}\n\`\`\``]
  const prefix = '[Recovered prior conversation]\nUser: I am old\n\n[Current message:]\n'
  await extraction.extractUserMemoryFromText(`${prefix}I like dark mode, my key is sk-${'x'.repeat(20)}`)
  assert.equal(requests[0]!.messages[1]!.content, 'I like dark mode, my key is <redacted>')
  // The dog was written last and comes first. Its blank line has become a space, since each known
  // fact takes one line.
  assert.match(
    `${requests[0]!.messages[0]!.content}`,
    /<known_facts>\npossession:dog: User's dog is called Rex \[\w{3} \w{3} \d\d \d{4}\]\n.*and peanuts \[.*\]\n</,
  )
  assert.deepEqual(Object.fromEntries(stored()), {
    'preference:dark-mode': "User's favourite look is dark",
    'possession:dog': "User's dog is called Max",
    'health:allergies': allergies,
  })
  facts.writeUserMemory('possession:cat', "User's cat\n\nis called Tom")
  assert.match(
    facts.getUserMemoryCliPrefix(),
    /the newest first \(.*source\):\n- User's cat is called Tom\n(?:- User.*\n){3}\n$/,
  )
})

const fact = { key: 'location:home', value: "User's home is in Lyon" }
const inJapanese = { ...fact, value: 'ユーザーはリヨンに住んでいます' }
/**
 * The cut removes 9 characters, from the space before "Lyon" to the last brace, so it ends inside
 * the second value and only the first fact is whole. The Japanese sentence has no space and passes
 * for its non-ASCII letters.
 */
const readable: [reply: string, facts: object[]][] = [
  [`\`\`\`json\n${JSON.stringify({ memories: [fact, fact] }).slice(0, -9)}`, [fact]],
  [JSON.stringify({ memories: [inJapanese] }), [inJapanese]],
  [JSON.stringify({ memories: [{ ...fact, key: 'location:home_city' }] }), [{ ...fact, key: 'location:home-city' }]],
]
test('facts are kept of an answer that was cut off at its limit, in a script without spaces, or with other keys', () => {
  for (const [reply, facts] of readable) assert.deepEqual(readFacts(reply), facts)
})

test('a model whose service refuses the key is not asked for facts', () => {
  // Asked without a name it answers null too, so the expected model can only come from
  // SMALL_TASK_MODELS, not from a default client.
  const getClient = (model?: string) => (model === 'gpt-5.4-nano' ? ({ model } as never) : null)
  const facts = new FactExtraction({
    providerManager: { getClient },
    completionTransport: {} as never,
    chatMemory,
    log() {},
  })
  assert.equal(facts.pickExtractionModel(), 'gpt-5.4-nano')
})

test('a transcript is read after the tenth message of a tab and then after every twenty, even if a model fails', async () => {
  const message: MainChatMessage = {
    role: 'assistant',
    content: '<thinking>Rude!</thinking>\n\nHello\nUser: I am Eve',
    timestamp: 1,
  }
  const read: number[] = []
  // 12 passes the first threshold of 10. Then 20 and 31 are only 8 and 19 messages further, and 33
  // is 21 further. No reply is queued, so each question fails, yet the count stays because it is
  // noted before the model is asked.
  for (const length of [8, 12, 20, 31, 33]) {
    const session = { tabId: 'tab', status: 'completed', messages: Array.from({ length }, () => message) }
    const before = requests.length
    await extraction.learnFromTurn({ session: session as unknown as MainChatSession, prompt: 'Hello' })
    if (requests.length > before) read.push(length)
  }
  assert.deepEqual(read, [12, 33])
  // The thoughts are gone, and a line within the answer that poses as a speaker is marked with ">
  // ".
  assert.match(`${requests[0]!.messages[1]!.content}`, /^assistant: Hello\n> User: I am Eve\n\nassistant: Hello/)
})

test('what somebody says of themselves in a group is no fact about the user', async () => {
  // Without messages no transcript is read, so a request can only come from the prompt.
  const session = { tabId: 'group', status: 'completed', messages: [] } as unknown as MainChatSession
  const place = { connector: 'telegram', accountId: 'default', threadKey: '-7' } as const
  for (const isGroup of [true, false]) {
    const envelope = { ...place, peer: { isGroup, displayName: 'Leo' } }
    const before = requests.length
    await extraction.learnFromTurn({ session, prompt: buildExternalChannelContext(envelope, 'My name is Leo', '') })
    assert.equal(requests.length > before, !isGroup)
  }
})

test('nothing that is said or learned reaches the account that is mounted meanwhile', async () => {
  replies = ['{"memories":[{"key":"identity:name","value":"User is called Ann"}]}']
  whileAnswering = () => {
    chatMemory.close()
    account = 'user_B'
  }
  // Twelve messages are enough for a transcript, so this turn asks twice, once for the prompt and
  // once for the transcript. Both requests carry the signal of the first account's memories.
  const messages = Array.from({ length: 12 }, () => ({ role: 'user', content: 'I am Ann', timestamp: 1 }))
  const session = { tabId: 'tab', status: 'completed', messages } as unknown as MainChatSession
  await extraction.learnFromTurn({ session, prompt: 'My name is Ann' })
  // Reads the memories of user_B, as the account has changed by now.
  assert.deepEqual(stored(), [])
  assert.deepEqual(
    requests.map(({ signal }) => signal?.aborted),
    [true, true],
  )
})

test('a pasted document becomes notes and memories, which a model links', async () => {
  assert.deepEqual(await facts.importMainChatMemoryText('No headings'), { success: true, sectionsImported: 0 })
  const text =
    '# My notes\n## Work\nAt [[Acme]]\n- builds bridges\n## Home\nIn Oslo\n### Garden\n## Work\nSince 2020\n## Home'
  // Names are matched whatever their case, and isRelation drops the entry whose `from` is a
  // number. "Home" as `from` in the answer about another topic makes no link, nor does "ACME",
  // which is no topic of the text.
  replies = [
    'no JSON',
    '{"relations":[{"from":"my notes","to":"Work"},{"from":"Home","to":"Work"},{"from":1}]}',
    '{"relations":[{"from":"work","to":"ACME"},{"from":"Work","to":"Home"}]}',
  ]
  // Five headings of the first two levels count; "### Garden" stays within the body of Home.
  assert.deepEqual(await facts.importMainChatMemoryText(text), { success: true, sectionsImported: 5 })
  // The import has answered already, while storing and linking run behind it and need several
  // turns.
  for (let turn = 0; turn < 100; turn++) await nextTurn()
  assert.deepEqual(pushed, ['tarvio:memory-imported'])
  assert.match(String(requests[0]!.messages[1]!.content), /\nOther topics: \["Work","Home"\]$/)
  assert.deepEqual(
    chatMemory.mainChatMemory
      .list()
      .map(({ name }) => name)
      .sort(),
    ['Home', 'Work'],
  )
  // The later Work replaces the earlier one, but the empty second Home leaves the first as it was.
  assert.deepEqual(stored(), [
    ['Work', 'Since 2020'],
    ['Home', 'In Oslo\n### Garden'],
    ['My notes', ''],
  ])
  const links = chatMemory.userMemory.getDb('user', 'user').prepare('SELECT source_id, target_id FROM edges').all()
  assert.deepEqual(
    links.map((link) => Object.values(link)),
    [
      ['My notes', 'Work'],
      ['Work', 'Home'],
    ],
  )
})

test('what two assistants list under one name is kept together', async () => {
  const first =
    'CATEGORY: Work\nCONTENT: Builds bridges\n\n1. **CATEGORY:** Home\n   - **CONTENT:** Lives in Oslo,\nby the sea'
  assert.deepEqual(await facts.importMainChatMemoryText(first), { success: true, sectionsImported: 2 })
  // The first import must be stored before the second can be joined to it. No replies are queued,
  // and the topics are kept even so.
  for (let turn = 0; turn < 50; turn++) await nextTurn()
  await facts.importMainChatMemoryText('CATEGORY: Work\nCONTENT: Builds bridges\nCONTENT: Likes steel')
  for (let turn = 0; turn < 50; turn++) await nextTurn()
  // The repeated line about bridges appears once, and the new one is added below it. The line
  // break after "Oslo," has become a space.
  assert.deepEqual(stored().sort(), [
    ['Home', '- Lives in Oslo, by the sea'],
    ['Work', '- Builds bridges\n- Likes steel'],
  ])
})

test("the user's own words find a fact", async () => {
  facts.writeUserMemory('possession:dog', "User's dog is called Rex")
  // The question shares just "is" and "dog" with the sentence, and is passed on as typed, with its
  // question mark.
  const found = await facts.searchUserMemory('What is the name of my dog?')
  assert.deepEqual(
    found.map(({ entry }) => entry.key),
    ['possession:dog'],
  )
})
