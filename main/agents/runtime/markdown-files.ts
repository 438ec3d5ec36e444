/** Folders of markdown files that the user, imports and agents write: skills and procedures. */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../cut-text.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { withoutMark } from '../../files/without-mark.ts'
import { tellingHash } from '../../memory/index.ts'

const ENDING = '.md'
const MAX_STEM_LENGTH = 80
const MAX_DESCRIPTION_LENGTH = 200

export type MarkdownFile = {
  /** The file name without its ending. */
  name: string
  filename: string
  content: string
  size: number
  modifiedAt: number
  filePath: string
}

/** Sorted by name; files that cannot be read are left out. */
export function listMarkdownFiles(folder: string, ending?: RegExp): MarkdownFile[] {
  return listMarkdownNames(folder, ending)
    .flatMap((filename) => readMarkdownFile(folder, filename) ?? [])
    .sort((a, b) => a.name.localeCompare(b.name))
}

export function readMarkdownFile(folder: string, filename: string): MarkdownFile | null {
  const filePath = join(folder, filename)
  try {
    const stats = statSync(filePath)
    if (!stats.isFile()) return null // a named pipe would keep the app waiting
    const content = withoutMark(readFileSync(filePath, 'utf8'))
    const name = filename.slice(0, -ENDING.length)
    return { name, filename, content, size: stats.size, modifiedAt: stats.mtimeMs, filePath }
  } catch {
    return null
  }
}

/**
 * The file that a name stands for, without its ending: the one of exactly this name, as files have that were made by hand,
 * else the one that the name was stored under. null for a name that leads elsewhere.
 */
export function findStem(name: string, slug: string, exists: (stem: string) => boolean): string | null {
  const isWholeName = name.endsWith(ENDING)
  const exact = withoutEnding(name)
  if (!isFileName(exact)) return isWholeName ? null : slug
  return isWholeName || exists(exact) ? exact : slug
}

export function withoutEnding(name: string): string {
  return name.endsWith(ENDING) ? name.slice(0, -ENDING.length) : name
}

/** The name under which a file is stored, without its ending. */
export function stemFor(name: string, untitled: string): string {
  const title = name.toLowerCase().replace(/\.md$/, '').trim()
  const words = title
    .replace(/[^a-z0-9_-]/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
  return joinStem(words, title, untitled)
}

export function joinStem(words: string, title: string, untitled: string): string {
  const hash = tellingHash(words, title)
  const stem = (words || untitled).slice(0, MAX_STEM_LENGTH - hash.length)
  return hash ? stem.replace(/-+$/, '') + hash : stem
}

/** What a file is for: its header says it, else its first sentence does. */
export function describeMarkdown(description: string | undefined, body: string): string {
  if (description) return description
  const lines = body.split('\n').map((line) => line.trim())
  const first = lines.find((line) => line && !line.startsWith('#')) ?? '(no description)'
  return first.length > MAX_DESCRIPTION_LENGTH ? `${cutText(first, MAX_DESCRIPTION_LENGTH - 3)}...` : first
}

/** A line for each, whatever stands in its description. */
export function listForPrompt(files: { name: string; description: string }[]): string[] {
  return files.map(({ name, description }) => `- ${name}: ${description.replace(/\s+/g, ' ').trim()}`)
}

export function listMarkdownNames(folder: string, ending = /\.md$/): string[] {
  try {
    return readdirSync(folder).filter((filename) => ending.test(filename))
  } catch {
    return []
  }
}
