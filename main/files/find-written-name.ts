import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/**
 * The path of the file that a model means. It writes a name again in the usual characters, without the narrow space that macOS
 * puts into the names of screenshots, and with one character for an "ü" that a Mac has written as two.
 */
export function findWrittenName(path: string): string {
  if (!path || existsSync(path) || dirname(path) === path) return path
  const folder = findWrittenName(dirname(path))
  const name = basename(path)
  const alike = listNames(folder).filter((other) => usualCharacters(other) === usualCharacters(name))
  return join(folder, alike.length === 1 ? alike[0]! : name)
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function usualCharacters(name: string): string {
  return name.normalize('NFC').replace(/\s/g, ' ')
}
