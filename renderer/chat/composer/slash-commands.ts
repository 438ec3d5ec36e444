/** What the menu offers while the text is a slash and letters: the composer's own commands, or the user's skills. */

export type SkillEntry = { name: string; description?: string; sources: readonly string[] }

export type SlashCommand = {
  command: string
  description: string
  /** Of a skill: the coding CLIs that have it. */
  sources?: readonly string[]
}

/**
 * `as const` keeps each command as a literal type, from which `BuiltInCommand` is derived. A
 * command added here also needs an icon in the typeahead menu's record, or that no longer
 * compiles.
 */
export const SLASH_COMMANDS = [
  { command: '/clear', description: 'Clear conversation history' },
  { command: '/cost', description: 'Show token usage and cost' },
  { command: '/model', description: 'Show current model info' },
  { command: '/mcp', description: 'Show MCP server status' },
  { command: '/skills', description: 'Show available skills' },
  { command: '/help', description: 'Show available commands' },
] as const satisfies SlashCommand[]

export type BuiltInCommand = (typeof SLASH_COMMANDS)[number]['command']

/**
 * A lone slash matches, so the menu opens at once; a space or a digit ends the match, as in
 * "/model x".
 */
const SLASH_WORD = /^\/[A-Za-z-]*$/

export function isSlashWord(text: string): boolean {
  return SLASH_WORD.test(text)
}

export function toSlashCommand({ name, description = '', sources }: SkillEntry): SlashCommand {
  return { command: `/${name}`, description, sources }
}

/**
 * The filter includes the slash: "/c" finds `/clear` and `/cost`, and an empty one matches every
 * command. Built-in commands come before the extras.
 */
export function getFilteredCommandsWithExtras(
  filter: string,
  extraCommands: readonly SlashCommand[],
  extrasOnly = false,
): SlashCommand[] {
  // A skill called "help" would give a second `/help`, so the built-in one wins unless only extras
  // are asked for.
  const isBuiltIn = ({ command }: SlashCommand) => SLASH_COMMANDS.some((builtIn) => builtIn.command === command)
  const offered = extrasOnly
    ? extraCommands
    : [...SLASH_COMMANDS, ...extraCommands.filter((command) => !isBuiltIn(command))]
  return offered.filter(({ command }) => command.toLowerCase().startsWith(filter.toLowerCase()))
}
