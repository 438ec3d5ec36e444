/** Which commands of agents need the user's word, and which are not run at all. */

const DESTRUCTIVE = /rm\s+-rf\s+[/~]|sudo\s+rm|\bmkfs|\bdd\s+if=/i
const FORCED_PUSH = /git\s+push\s(?:[^;&|\n]*\s)?(?:--force|-[a-z]*f)/i
const RISKY =
  /\b(?:rm|delete|drop|truncate|sudo)\b|git\s+reset\s+--hard|\b(?:brew\s+install|pip\s+install|npm\s+install\s+-g)/i
/**
 * Where the app has the user's keys: its folders, but for those of the agents and of the media that they make, and its
 * environment.
 */
const KEY_PLACES =
  /\.tarvio(?!\/users\/[^/\s]+\/agents\/)|(?:\.config|Application\\? Support|Roaming)[/\\]Tarvio\b(?![/\\]profiles[/\\][^/\\\s]+[/\\]tarvio[/\\](?:images|audio|videos)[/\\])|\/proc\/.*\/environ\b|\bTARVIO_(?:TARVIO_ROOT|USER_DATA_PATH)\b/i

export function isDestructiveCommand(command: string): boolean {
  return DESTRUCTIVE.test(command)
}

export function isRiskyCommand(command: string): boolean {
  return RISKY.test(command) || FORCED_PUSH.test(command) || KEY_PLACES.test(command)
}
