/** The pixel-art figures of the agents, whose faces are their pictures on all pages. */
import { create } from 'zustand'
import type { AgentsBridge } from '../../window-bridge/agents-bridge.ts'
import { settle } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import { keepUnchangedParts } from '../state/keep-unchanged.ts'

const SYNC_INTERVAL_MS = 10_000
/** Of an agent that has none of its own. */
const DEFAULT_SPRITE = 'abel'

type Sprites = {
  /** By agent. */
  spriteMap: Readonly<Record<string, unknown>>
  /** The picture of each sprite that was asked for; null when there is none. */
  profiles: Readonly<Record<string, string | null>>
  /** Never rejects. */
  syncSpriteMapFromMain(): Promise<void>
  getAgentSprite(agentId: string): string
  /** Asks for each picture once. */
  loadProfile(sprite: string): Promise<string | null>
  /** From the first picture that is shown. */
  startFollowing(): void
}

export function createSprites(bridge: Pick<AgentsBridge, 'getSpriteMap' | 'getSpriteProfile'>) {
  const loads = new Map<string, Promise<string | null>>()
  let isFollowing = false

  return create<Sprites>((set, get) => ({
    spriteMap: {},
    profiles: {},
    async syncSpriteMapFromMain() {
      const answer = await settle(bridge.getSpriteMap())
      if (answer.ok && isRecord(answer.value)) set({ spriteMap: keepUnchangedParts(get().spriteMap, answer.value) })
    },
    getAgentSprite(agentId) {
      const { spriteMap } = get()
      return (Object.hasOwn(spriteMap, agentId) && String(spriteMap[agentId] ?? '')) || DEFAULT_SPRITE
    },
    loadProfile(sprite) {
      const known = loads.get(sprite)
      if (known) return known
      const load = settle(bridge.getSpriteProfile(sprite)).then((answer) => {
        const profile = answer.ok ? answer.value : null
        set({ profiles: { ...get().profiles, [sprite]: profile } })
        return profile
      })
      loads.set(sprite, load)
      return load
    },
    startFollowing() {
      if (isFollowing) return
      isFollowing = true
      void get().syncSpriteMapFromMain()
      setInterval(() => void get().syncSpriteMapFromMain(), SYNC_INTERVAL_MS)
    },
  }))
}

export function initialsOf(name: string): string {
  const [first = '', second = ''] = name.split(/[\s\-_]+/)
  return [first, second].map((part) => (Array.from(part)[0] ?? '').toUpperCase()).join('')
}
