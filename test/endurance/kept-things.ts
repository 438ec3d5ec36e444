/** What pages let the app keep, other than conversations with a model, and what they were told of it. */
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { Random } from './random.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

type Kind = {
  name: string
  keys: number
  save: (page: Page, key: string, value: string) => Promise<unknown>
  /** Answers the value of each key, or undefined or null where there is none. */
  read: (page: Page, keys: string[]) => Promise<(string | null | undefined)[]>
  remove?: (page: Page, key: string) => Promise<unknown>
  /** Where pages learn no more than whether there is one. */
  onlyValue?: string
}

const CHANCE_OF_REMOVAL = 0.2

export const KINDS: Kind[] = [
  {
    name: 'chat-message',
    keys: 200,
    save: (page, key, value) =>
      page.evaluate(
        ([id, content]) => tarvio.chatSaveMessage('saved-chat', { id, role: 'assistant', content, timestamp: 1 }),
        [key, value] as const,
      ),
    read: (page, keys) =>
      page.evaluate(async (ids) => {
        const messages = new Map((await tarvio.chatGetMessages('saved-chat')).map(({ id, content }) => [id, content]))
        return ids.map((id) => messages.get(id))
      }, keys),
  },
  {
    name: 'channel-message',
    keys: 1_000_000, // hardly one of them is posted twice
    save: (page, key, value) =>
      page.evaluate(
        async ([name, text]) => {
          const [known] = await tarvio.channelsList()
          const { id } = known ?? (await tarvio.channelsCreate({ name: 'Kept', createdBy: 'user' }))
          return tarvio.channelsPostMessage({ channelId: id, body: `${name}: ${text}` })
        },
        [key, value] as const,
      ),
    read: (page, keys) =>
      page.evaluate(async (names) => {
        const [channel] = await tarvio.channelsList()
        const messages = channel ? await tarvio.channelsListMessages(channel.id) : []
        const texts = new Map(messages.map(({ body }) => body.split(': ', 2) as [string, string]))
        return names.map((name) => texts.get(name))
      }, keys),
  },
  {
    name: 'starred-delivery',
    keys: 1_000_000,
    save: (page, key, value) =>
      page.evaluate(
        async ([title, body]) => {
          const findReader = async () => (await tarvio.listAgents()).find(({ name }) => name === 'Reader')
          let reader = await findReader()
          if (!reader) await tarvio.spawnAgent({ name: 'Reader', role: 'Reads letters' })
          // It answers each letter, and would never come to the end of them.
          while (!reader || reader.status === 'running') {
            await new Promise((resolve) => setTimeout(resolve, 100))
            reader = await findReader()
          }
          const letter = { draftId: 'draft:kept', title, body, toAgentId: reader.id }
          const sent = await tarvio.sendComposedDelivery(letter)
          if (!sent.ok) throw new Error(sent.error)
          await tarvio.starDelivery(sent.id, true)
        },
        [key, value] as const,
      ),
    read: (page, keys) =>
      page.evaluate(async (titles) => {
        const deliveries = await tarvio.listDeliveries({ limit: 5_000 })
        // The newest comes first, and two may bear one title.
        const starred = new Map(
          deliveries
            .toReversed()
            .flatMap(({ title, content, starred }) => (starred ? [[title, content.split('\n\n')[1]]] : [])),
        )
        return titles.map((title) => starred.get(title))
      }, keys),
  },
  {
    name: 'memory',
    keys: 100,
    save: (page, key, value) =>
      page.evaluate(([name, text]) => tarvio.memoryUpdate({ scope: 'user', scopeId: 'user', key: name, value: text }), [
        key,
        value,
      ] as const),
    read: (page, keys) =>
      page.evaluate((names) => {
        const read = (key: string) => tarvio.memoryGraphNode({ scope: 'user', scopeId: 'user', key })
        return Promise.all(names.map(async (key) => (await read(key))?.value))
      }, keys),
  },
  {
    name: 'title',
    keys: 20,
    save: (page, key, title) =>
      page.evaluate(
        ([id, text]) =>
          tarvio.chatSaveConversation({ id, title: text, model: null, createdAt: 1, updatedAt: Date.now() }),
        [key, title] as const,
      ),
    read: (page, keys) =>
      page.evaluate((ids) => Promise.all(ids.map(async (id) => (await tarvio.chatGetConversation(id))?.title)), keys),
    remove: (page, key) => page.evaluate((id) => tarvio.chatDeleteConversation(id), key),
  },
  {
    name: 'further-key',
    keys: 1,
    onlyValue: 'there',
    save: (page) => page.evaluate(() => tarvio.addProviderKey('user-google', crypto.randomUUID())),
    read: async (page) => {
      const providers = await page.evaluate(() => tarvio.getProviders())
      return [providers.some(({ id, hasKey }) => id === 'user-google' && hasKey) ? 'there' : null]
    },
    remove: (page) => page.evaluate(() => tarvio.removeProviderKey('user-google')),
  },
]

export class KeptThings {
  readonly #kind: Kind
  /** By their keys. What was on its way when the app died may be there or not. */
  readonly #values = new Map<string, { confirmed: string | null; sent: (string | null)[] }>()

  constructor(kind: Kind) {
    this.#kind = kind
  }

  /** Saves the text under some key, or removes what stands there. */
  async change(page: Page, random: Random, text: string): Promise<void> {
    const { name, keys, save, remove, onlyValue } = this.#kind
    const key = `${name}-${random.below(keys)}`
    const kept = this.#values.get(key) ?? { confirmed: null, sent: [] }
    const value = remove && random.chance(CHANCE_OF_REMOVAL) ? null : (onlyValue ?? text)
    this.#values.set(key, kept)
    kept.sent.push(value)
    await (value === null ? remove!(page, key) : save(page, key, value))
    kept.confirmed = value
    kept.sent = []
  }

  /** After a start. What is there now has to stay. */
  async findFaults(page: Page): Promise<string[]> {
    const kept = [...this.#values]
    const keys = kept.map(([key]) => key)
    const found = keys.length > 0 ? await this.#kind.read(page, keys) : []
    return kept.flatMap(([key, { confirmed, sent }], index) => {
      const value = found[index] ?? null
      this.#values.set(key, { confirmed: value, sent: [] })
      if (value === confirmed || sent.includes(value)) return []
      return `${key} is ${showStart(value)}, and was confirmed as ${showStart(confirmed)}`
    })
  }
}

const showStart = (value: string | null) => JSON.stringify(value?.slice(0, 30) ?? null)
