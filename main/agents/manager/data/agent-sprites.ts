/** How the agents look in the office scene. Its pictures belong to a package of their own, which may be missing. */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { keepDamagedCopy } from '../../../files/damaged-copy.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

const PICTURES = 'packages/roomlet/assets/processed'
const WALKING = /^(.+)_walk\.png$/

/** Where the profile stands on a sheet with all that the figure does. */
const PROFILE = { left: 0, top: 192, width: 64, height: 64 }

type Dependencies = {
  locateAgentsFolder: () => string
  appFolder: string
  homeFolder: string
  log: (message: string) => void
}

export class AgentSprites {
  readonly #dependencies: Dependencies
  readonly #folders: string[]

  constructor(dependencies: Dependencies) {
    const { appFolder, homeFolder } = dependencies
    this.#dependencies = dependencies
    this.#folders = [dirname(appFolder), appFolder, join(homeFolder, 'Tarvio')].map((root) => join(root, PICTURES))
  }

  /** From an agent's id to the name of its sprite. */
  getSpriteMap(): Record<string, string> {
    return Object.fromEntries(this.#read())
  }

  getAgentSprite(agentId: string): string | null {
    return this.#read().get(agentId) ?? null
  }

  setAgentSprite(agentId: string, spriteName: string): void {
    const sprites = this.#read()
    sprites.set(agentId, spriteName)
    mkdirSync(this.#dependencies.locateAgentsFolder(), { recursive: true })
    const file = readJsonFile(this.#path)
    if (!file.ok && file.reason !== 'missing') keepDamagedCopy(this.#path)
    writeFileAtomically(this.#path, JSON.stringify(Object.fromEntries(sprites), null, 2))
  }

  /** One of those that the fewest agents have. An agent is made also where it can't be written down. */
  assignSprite(agentId: string): void {
    const sprites = this.#read()
    const names = this.#listSprites()
    if (sprites.has(agentId) || names.length === 0) return
    const used = [...sprites.values()]
    const counts = names.map((name) => used.filter((other) => other === name).length)
    const rarest = names.filter((_, index) => counts[index] === Math.min(...counts))
    try {
      this.setAgentSprite(agentId, rarest[Math.floor(Math.random() * rarest.length)]!)
    } catch (error) {
      this.#dependencies.log(`[sprites] not written: ${errorMessage(error)}`)
    }
  }

  /** As a data URL; null where there is no picture. */
  async getSpriteProfile(spriteName: unknown): Promise<string | null> {
    const name = isText(spriteName) ? spriteName.replace(/[^A-Za-z0-9_-]/g, '') : ''
    if (!name) return null
    const picture =
      (await this.#findPicture(`${name}_profile.png`, (path) => readFile(path))) ??
      (await this.#findPicture(`${name}_actions.png`, cutOutProfile))
    return picture && `data:image/png;base64,${picture.toString('base64')}`
  }

  /** Passes over what can't be read. */
  async #findPicture(file: string, read: (path: string) => Promise<Buffer>): Promise<Buffer | null> {
    for (const folder of this.#folders) {
      const picture = await read(join(folder, file)).catch(() => null)
      if (picture) return picture
    }
    return null
  }

  #listSprites(): string[] {
    for (const folder of this.#folders) {
      const files = existsSync(folder) ? readdirSync(folder) : []
      const names = files.flatMap((file) => WALKING.exec(file)?.[1] ?? [])
      if (names.length > 0) return names
    }
    return []
  }

  #read(): Map<string, string> {
    const file = readJsonFile(this.#path)
    const entries = file.ok && isRecord(file.value) ? Object.entries(file.value) : []
    return new Map(entries.filter((entry): entry is [string, string] => isText(entry[1])))
  }

  get #path(): string {
    return join(this.#dependencies.locateAgentsFolder(), 'sprite-map.json')
  }
}

async function cutOutProfile(path: string): Promise<Buffer> {
  const { default: sharp } = await import('sharp') // only few need it, and it takes a while to load
  return sharp(path).extract(PROFILE).png().toBuffer()
}
