/** Looks through an unpacked repository for what an agent can use. */
import { lstatSync, readFileSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { MAX_SKILL_BYTES, parseSkillText } from '../skills/skill-file.ts'

/**
 * Matched against the name of a single entry, so these are passed over at any depth, not just at
 * the top.
 */
const SKIPPED_FOLDERS = ['node_modules', '__pycache__', 'dist', 'build']
const MAX_LINE_LENGTH = 200

export type RepoSkillFile = { relPath: string; dirName: string; name: string; description: string; content: string }
export type RepoSopFile = { relPath: string; name: string; content: string }

/**
 * The file name must match in exact case. `content` keeps the whole text with its header; the
 * parsed body serves only to find a description. A file that gives no text drops out without a
 * warning.
 */
export async function walkForSkills(rootDir: string): Promise<RepoSkillFile[]> {
  const skills = (await listFiles(rootDir))
    .filter((path) => basename(path) === 'SKILL.md')
    .flatMap((path) => {
      const content = readText(path)
      if (content === null) return []
      const { frontmatter, content: body } = parseSkillText(content)
      const dirName = basename(dirname(path))
      // A blank name counts as none. For a `SKILL.md` at the top, the folder's name is the last
      // part of `rootDir` itself.
      const name = (frontmatter['name']?.trim() || dirName || 'skill').toLowerCase()
      const description = frontmatter['description']?.trim() || firstMeaningfulLine(body) || '(no description)'
      return { relPath: plainRelative(rootDir, path), dirName, name, description, content }
    })
  // Reading a folder promises no order, so sorting by path keeps the list the same from run to
  // run.
  return withOwnNames(skills).sort(byPath)
}

export async function walkForSops(rootDir: string): Promise<RepoSopFile[]> {
  const sops = (await listFiles(rootDir))
    .filter((path) => isSopPath(plainRelative(rootDir, path)))
    .flatMap((path) => {
      const content = readText(path)
      const name = basename(path).replace(/\.md$/i, '').toLowerCase()
      return content === null ? [] : { relPath: plainRelative(rootDir, path), name, content }
    })
  return withOwnNames(sops).sort(byPath)
}

/** The agent keeps one text under each name. Where several folders have a `SOP.md`, the path tells them apart. */
function withOwnNames<File extends RepoSopFile>(files: File[]): File[] {
  // Counts different texts, not files: two copies of one text keep their shared name, and both
  // stay in the list.
  const texts = new Map<string, Set<string>>()
  for (const { name, content } of files) texts.set(name, (texts.get(name) ?? new Set()).add(content))
  return files.map((file) => {
    if (texts.get(file.name)!.size === 1) return file
    // `docs/SOP.md` and `ops/SOP.md` with different texts become `docs-sop` and `ops-sop`;
    // `kit/Review/SKILL.md` becomes `kit-review`.
    const path = file.relPath.replace(/(\/SKILL)?\.md$/i, '')
    return { ...file, name: path.replaceAll('/', '-').toLowerCase() }
  })
}

/** null without one that is a JSON object. */
export function readOptionalManifest(rootDir: string): Record<string, unknown> | null {
  const path = join(rootDir, 'tarvio-agent.json')
  // A link may lead to a file of the user, or to one without an end, which would stop the app.
  if (!lstatSync(path, { throwIfNoEntry: false })?.isFile()) return null
  const file = readJsonFile(path)
  return file.ok && isRecord(file.value) ? file.value : null
}

/**
 * `ops/SOPs/deploy.md` counts because of its folder, in any case of letters, but `ops/sop.md`
 * doesn't. `SKILL.md` is left out even below `sops`, so that no file is both a skill and an SOP.
 */
function isSopPath(path: string): boolean {
  const folders = path.split('/')
  const name = folders.pop()!
  if (!/\.md$/i.test(name) || name === 'SKILL.md') return false
  return name === 'SOP.md' || name === 'SOPS.md' || folders.some((folder) => folder.toLowerCase() === 'sops')
}

/** Links are passed over: one may lead to the user's own files. The app goes on meanwhile, however many there are. */
async function listFiles(folder: string, files: string[] = []): Promise<string[]> {
  // A folder that can't be read counts as empty, so that the rest is still searched.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.name.startsWith('.') || SKIPPED_FOLDERS.includes(entry.name)) continue
    // All levels of the recursion push into the same array. An entry describes the link itself and
    // not its target, so a link is neither a directory nor a file here.
    if (entry.isDirectory()) await listFiles(path, files)
    else if (entry.isFile()) files.push(path)
  }
  return files
}

function readText(path: string): string | null {
  try {
    // The size is asked for first, so that a huge file is never loaded.
    return statSync(path).size <= MAX_SKILL_BYTES ? readFileSync(path, 'utf8') : null
  } catch {
    return null
  }
}

function firstMeaningfulLine(text: string): string {
  // A line of hashes alone becomes empty and is passed over.
  const line = text
    .split('\n')
    .map((part) => part.trim().replace(/^#+\s*/, ''))
    .find(Boolean)
  if (!line) return ''
  return line.length > MAX_LINE_LENGTH ? `${cutText(line, MAX_LINE_LENGTH - 3)}...` : line
}

function plainRelative(rootDir: string, path: string): string {
  // Windows separates with backslashes, while the path tests and names here split at `/`.
  return relative(rootDir, path).split(sep).join('/')
}

function byPath(one: { relPath: string }, other: { relPath: string }): number {
  return one.relPath.localeCompare(other.relPath)
}
