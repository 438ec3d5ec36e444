/**
 * Turns a comma-separated text into trimmed labels, so ' a, ,b ' gives 'a' and 'b'.
 */
export function splitTags(tags: string): string[] {
  return tags
    .split(',')
    .map((tag) => tag.trim())
    .filter(Boolean)
}
