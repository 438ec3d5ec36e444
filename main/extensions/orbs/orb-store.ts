/** The orbs of the account: a folder for each, which the user may edit by hand. Nothing of them is remembered between two calls. */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { OrbManifest } from '../../../window-bridge/orbs.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { type ParsedOrb, validateOrbManifest } from './orb-manifest.ts'
import { ORB_GUIDE } from './orb-prompts.ts'

export const ORB_FILES = ['manifest.json', 'panel.html', 'icon.svg'] as const
export type OrbFileName = (typeof ORB_FILES)[number]
/** A larger one would hold up the whole app, and not its orb alone. */
const MAX_BYTES: Record<OrbFileName, number> = {
  'manifest.json': 1_000_000,
  'panel.html': 20_000_000,
  'icon.svg': 200_000,
}
type WriteResult = { success: true } | { success: false; error: string }

export class OrbStore {
  readonly #getUserDataRoot: () => string

  constructor(getUserDataRoot: () => string) {
    this.#getUserDataRoot = getUserDataRoot
  }

  /** With the guide to how orbs are written, for whoever changes one. */
  ensureOrbDirs(): void {
    for (const name of ['orbs', 'orb-storage']) mkdirSync(join(this.#getUserDataRoot(), name), { recursive: true })
    writeFileAtomically(join(this.#getUserDataRoot(), 'orbs', 'guide.md'), ORB_GUIDE)
  }

  /** Fails for an id that could name another place. */
  getOrbDir(orbId: string): string {
    if (!isFileName(orbId)) throw new Error('Invalid orb path')
    return join(this.#getUserDataRoot(), 'orbs', orbId)
  }

  /** Also of an orb that is damaged and not listed. */
  hasFolder(orbId: string): boolean {
    return existsSync(this.getOrbDir(orbId))
  }

  installOrbFiles({ manifest, panelHtml, iconSvg }: ParsedOrb): { success: true; orbId: string; folder: string } {
    const folder = this.getOrbDir(manifest.id)
    mkdirSync(folder, { recursive: true })
    writeFileAtomically(join(folder, 'panel.html'), panelHtml)
    writeFileAtomically(join(folder, 'icon.svg'), iconSvg)
    writeFileAtomically(join(folder, 'manifest.json'), JSON.stringify(manifest, null, 2))
    return { success: true, orbId: manifest.id, folder }
  }

  removeOrbFiles(orbId: string): { success: true } {
    // The process of its database may still be ending.
    rmSync(this.getOrbDir(orbId), { recursive: true, force: true, maxRetries: 5 })
    return { success: true }
  }

  listOrbs(): OrbManifest[] {
    const place = join(this.#getUserDataRoot(), 'orbs')
    const folders = existsSync(place) ? readdirSync(place, { withFileTypes: true }) : []
    return folders.flatMap((entry) => (entry.isDirectory() ? (this.#readManifest(entry.name) ?? []) : []))
  }

  /** Looks where it should be first: an orb asks for its own manifest at each of its calls. */
  findOrb(orbId: string): OrbManifest | undefined {
    const manifest = isFileName(orbId) ? this.#readManifest(orbId) : undefined
    return manifest?.id === orbId ? manifest : this.listOrbs().find(({ id }) => id === orbId)
  }

  readOrbFile(orbId: string, name: OrbFileName): string | null {
    const path = join(this.getOrbDir(orbId), name)
    const file = statSync(path, { throwIfNoEntry: false })
    return file?.isFile() && file.size <= MAX_BYTES[name] ? readFileSync(path, 'utf8') : null
  }

  readOrbFiles(orbId: string): Record<string, string> | null {
    if (!this.hasFolder(orbId)) return null
    const files = ORB_FILES.map((name) => [name, this.readOrbFile(orbId, name)] as const)
    return Object.fromEntries(files.filter((file): file is [OrbFileName, string] => file[1] !== null))
  }

  writeOrbFile(orbId: string, name: string, text: string): WriteResult {
    if (!ORB_FILES.includes(name as OrbFileName)) return { success: false, error: 'Invalid filename' }
    const folder = this.getOrbDir(orbId)
    if (!existsSync(folder)) return { success: false, error: 'Orb not found' }
    writeFileAtomically(join(folder, name), text)
    return { success: true }
  }

  /** One damaged orb harms itself alone. */
  #readManifest(folder: string): OrbManifest | undefined {
    try {
      return validateOrbManifest(JSON.parse(this.readOrbFile(folder, 'manifest.json')!))
    } catch {
      return undefined
    }
  }
}
