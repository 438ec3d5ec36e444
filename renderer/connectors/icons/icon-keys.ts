/** One service goes by many names: an app's slug, with its version or its way of signing in, or what a person writes. */
import { CONNECTOR_ICON_ALIASES } from './icon-aliases.ts'

/** All names under which the icon of a service is kept and looked for, from the nearest to the farthest. */
export function connectorIconKeys(slug: string): string[] {
  const raw = slug.trim().toLowerCase()
  const bare = raw.replace(/^pd:/, '')
  const snake = bare.replace(/[-\s.]+/g, '_')
  const plain = withoutSignIn(snake)
  const unversioned = plain.replace(/_v\d+$/, '')
  const spellings = [bare, snake, plain, unversioned]
  const keys = new Set([raw, ...spellings, ...spellings.map((key) => key && `pd:${key}`)])
  for (const group of CONNECTOR_ICON_ALIASES) {
    if (group.some((name) => keys.has(name))) for (const name of group) keys.add(name).add(`pd:${name}`)
  }
  keys.delete('')
  return [...keys]
}

/** How an app signs in says nothing of what it is. */
export function withoutSignIn(slug: string): string {
  return slug
    .replace(/_oauth$/, '')
    .replace(/_api_key$/, '')
    .replace(/_api$/, '')
}
