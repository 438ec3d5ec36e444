/** What the names of files tell, and how lists of files read. Paths here are relative and have slashes. */
import { compareLetters } from '../../state/compare-names.ts'

const IMAGE_TYPES: Record<string, string | undefined> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
}

/** Never shown as text. */
const BINARY_EXTS = new Set(
  [
    '.pdf .zip .gz .tar .tgz .bz2 .7z .rar',
    '.mp3 .wav .ogg .flac .m4a .aac .mp4 .mov .avi .mkv .webm',
    '.exe .dll .so .dylib .bin .dmg .pkg',
    '.woff .woff2 .ttf .otf .eot',
    '.psd .sketch .fig .heic .tiff .bmp .ico',
    '.db .sqlite .sqlite3',
  ].flatMap((group) => group.split(' ')),
)

/**
 * Expects the form that `extOf` returns; `.PNG` or `png` would not be found.
 */
export const isImageExt = (ext: string) => IMAGE_TYPES[ext] !== undefined
export const isBinaryExt = (ext: string) => BINARY_EXTS.has(ext)
export const mimeFor = (ext: string) => IMAGE_TYPES[ext] ?? 'application/octet-stream'

/** In lower case with its dot; ".env" is its own extension. */
export function extOf(path: string): string {
  // Dots in folder names must not count: `v1.2/README` gives an empty string, `a/b.TAR.GZ` gives
  // `.gz`.
  const name = basenameOf(path)
  return name.includes('.') ? name.slice(name.lastIndexOf('.')).toLowerCase() : ''
}

export const joinPath = (parent: string, name: string) => (parent ? `${parent}/${name}` : name)
/**
 * Without a slash the index is -1, which would cut `a.md` to `a.m`; the maximum makes it an empty
 * path.
 */
export const parentOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))
export const basenameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
/**
 * The added slash keeps `docs-old/a` from counting as part of `docs`.
 */
export const isAtOrIn = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)

/**
 * 1,023 gives `1023 B`, 1,536 gives `1.5 KB` and 1,048,576 gives `1.0 MB`.
 */
export function formatBytes(size: number): string {
  if (size < 1_024) return `${size} B`
  return size < 1_048_576 ? `${(size / 1_024).toFixed(1)} KB` : `${(size / 1_048_576).toFixed(1)} MB`
}

type Entry = { name: string; isDirectory: boolean }

/** Folders first. */
export function sortEntries<Listed extends Entry>(entries: Listed[]): Listed[] {
  // Sorts a copy. The difference is -1 if only `one` is a folder, which puts it first; 0 leaves it
  // to the names.
  return entries.toSorted(
    (one, other) => Number(other.isDirectory) - Number(one.isDirectory) || compareLetters(one.name, other.name),
  )
}
