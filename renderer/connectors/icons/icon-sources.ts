/** The pictures of the services that Tarvio connects itself. They come with the pages, as data. */
import { create } from 'zustand'
import type { Pictures } from './icon-cache.ts'

const PNG_SIGNATURE = [137, 80, 78, 71]

type IconSources = {
  /** By the connector's id. */
  sources: Pictures
  /** Turns a picture that is written out in its address into one that the page keeps as a file. */
  normalize(id: string): Promise<void>
}

type Dependencies = { pictures: Pictures; fetch: typeof fetch; createObjectURL: (picture: Blob) => string }

export function createIconSources({ pictures, fetch, createObjectURL }: Dependencies) {
  const normalized = new Map<string, Promise<void>>()
  return create<IconSources>((set) => {
    async function normalizeSource(id: string, source: string) {
      try {
        const response = await fetch(source)
        const bytes = new Uint8Array(await response.arrayBuffer())
        if (!response.ok || !isPng(bytes)) return
        const address = createObjectURL(new Blob([bytes], { type: 'image/png' }))
        set(({ sources }) => ({ sources: { ...sources, [id]: address } }))
      } catch (error) {
        console.warn('Failed to normalize connector icon source:', source, error)
      }
    }
    return {
      sources: pictures,
      async normalize(id) {
        const source = pictures[id]
        if (source && !normalized.has(id)) normalized.set(id, normalizeSource(id, source))
        await normalized.get(id)
      },
    }
  })
}

function isPng(bytes: Uint8Array): boolean {
  return PNG_SIGNATURE.every((byte, index) => bytes[index] === byte)
}
