/**
 * A key opens dozens of models, and some of them answer no chats at all. The order in which they are stored and listed tells
 * which one is taken where nobody has chosen.
 */

/** The best first. Of each, the services also have variants for special purposes, which other names lead to. */
const USUAL_MODELS = [
  /^claude-sonnet-[\d.-]+$/,
  /^gpt-[\d.]+$/,
  /^gemini-[\d.]+-flash$/,
  /^(grok-[\d-]+|mistral-large-latest|deepseek-chat)$/,
]

/** The newest of the usual models leads; the others follow by their ids, the greatest first, which is mostly the newest. */
export function compareModels(one: string, other: string): number {
  const rank = rankOf(one)
  if (rank !== rankOf(other)) return rank - rankOf(other)
  if (rank === USUAL_MODELS.length) return other.localeCompare(one)
  return versionOf(other).localeCompare(versionOf(one), 'en', { numeric: true })
}

function rankOf(id: string): number {
  const place = USUAL_MODELS.findIndex((usual) => usual.test(nameOf(id)))
  return place < 0 ? USUAL_MODELS.length : place
}

/** Services that offer the models of many companies write the company before a "/", and Google "models". */
function nameOf(id: string): string {
  return id.slice(id.lastIndexOf('/') + 1).toLowerCase()
}

/** Without the day, which reads as a high version. */
function versionOf(id: string): string {
  return nameOf(id).replace(/-\d{4}(-?\d{2}){2}$/, '')
}
