import { createHash } from 'node:crypto'

/**
 * The key for a title. Only ASCII letters survive in it, so a title in another script is told apart by a hash; otherwise
 * all of them would get the same key and replace each other.
 */
export function slugify(text: string): string {
  const title = text.toLowerCase().trim()
  const words = title
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/[\s_-]+/g, '-')
    .replace(/^-|-$/g, '')
  const slug = words || 'untitled'
  return /[\p{L}--\p{Script=Latin}]/v.test(title) ? `${slug}-${shortHash(title, 6)}` : slug
}

export function shortHash(text: string, digits: number): string {
  return createHash('sha1').update(text).digest('hex').slice(0, digits)
}
