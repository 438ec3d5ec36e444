import { isFileName } from '../../../files/is-file-name.ts'

const MAX_SLUG_LENGTH = 40

/** Any other id belongs to no agent and to no folder, wherever it comes from: an empty one would stand for all of them. */
export function isAgentId(id: unknown): id is string {
  return typeof id === 'string' && isFileName(id) && !id.startsWith('.')
}

/** `isTaken` keeps two agents of one name, made at once, from sharing their folder. */
export function createAgentId(name: string, now: number, isTaken: (id: string) => boolean): string {
  const slug = idSlug(name)
  let time = now
  while (isTaken(`${slug}-${time.toString(36)}`)) time++
  return `${slug}-${time.toString(36)}`
}

export function idSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
}
