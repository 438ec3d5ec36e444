const AVATAR_COLORS = ['#e06c75', '#d19a66', '#e5c07b', '#98c379', '#56b6c2', '#61afef', '#c678dd', '#be5046']

/** The same for a site wherever it shows. */
export function hostnameColor(hostname: string): string {
  let hash = 0
  for (let at = 0; at < hostname.length; at++) hash = (Math.imul(hash, 31) + hostname.charCodeAt(at)) | 0
  return AVATAR_COLORS[Math.abs(hash) % AVATAR_COLORS.length]!
}
