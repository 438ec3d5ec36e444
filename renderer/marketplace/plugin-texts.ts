/** How the cards of the marketplace name things. */
import type { MarketplaceItem, MarketplaceSource } from '../../window-bridge/marketplace.ts'

/**
 * A source without an entry is labelled "Official" by `sourceLabelFor`, so a new one needs a line
 * here unless that label is meant for it.
 */
const SOURCE_LABELS: Partial<Record<MarketplaceSource, string>> = {
  voltAgent: 'VoltAgent',
  nightMarket: 'Night Market',
  ccSkills: 'Community',
  github: 'Community',
}

export function sourceLabelFor(source: MarketplaceSource | undefined): string {
  return (source && SOURCE_LABELS[source]) ?? 'Official'
}

/** Facts in one line. Some sources and tags are a category too, and are said once. */
export function metaLine(...facts: (string | undefined)[]): string {
  // Groups come in the order of their first fact, and that fact's spelling is kept: "Sales",
  // "sales" gives "Sales". Undefined facts form a group of their own, which the filter drops
  // together with the empty text.
  const spellings = Map.groupBy(facts, (fact) => fact?.toLowerCase())
  return Array.from(spellings.values(), ([first]) => first)
    .filter(Boolean)
    .join('  ·  ')
}

/** 1,250 is "1.3k". */
export function formatCount(count = 0): string {
  // Put as a negation so that NaN, which fails every comparison, gives "0" as well, like negative
  // numbers and fractions below 1.
  if (!(count >= 1)) return '0'
  if (count < 1000) return `${count}`
  // One decimal below 10,000 and from a million on, none between: 15500 is 15.5 thousands and
  // becomes 16k.
  const [unit, digits, letter] = count < 1_000_000 ? [1000, count < 10_000 ? 1 : 0, 'k'] : [1_000_000, 1, 'M']
  const scale = 10 ** digits
  // For 1250 the scale is 10: 12.5 rounds to 13, and 13 / 10 gives 1.3. Dividing a number leaves
  // no trailing zero, so 1000 is "1k" and not "1.0k".
  return `${Math.round((count / unit) * scale) / scale}${letter}`
}

/**
 * `maxLength` counts what is kept of the message, and the ending is added to that. A message of
 * exactly this length stays whole.
 */
export function cutMessage(message: string, maxLength: number, ending: string): string {
  return message.length > maxLength ? `${message.slice(0, maxLength)}${ending}` : message
}

/**
 * `isCommand` is set when the targets are a command to run; otherwise they are paths of files.
 */
type InstallTarget = {
  heading: string
  targets: string[]
  isCommand?: true
  /** What is left to the user. */
  note?: string
}

/** What an installation will write or run. */
export function installTargetOf(item: MarketplaceItem): InstallTarget {
  // The order of the cases matters: the install type is asked first, so `isSkillMd` counts only
  // for items that are neither a server nor a command.
  const { installType, installName, isSkillMd, marketplace } = item
  if (installType === 'mcp-server') {
    return {
      heading: 'Will register MCP config to',
      targets: [`~/.tarvio/skills/${installName}/config.json`],
      note: 'Tarvio does not start this server. Start it as its page says, then add its address as a custom connector.',
    }
  }
  if (installType === 'slash-command') {
    return {
      heading: 'Will install command to',
      targets: [`~/.tarvio/commands/${installName}/manifest.json`],
      note: 'Only Claude Code can run this command. Add it there as its page says.',
    }
  }
  if (isSkillMd) {
    const folders = ['.claude', '.codex', '.gemini']
    return { heading: 'Will install to', targets: folders.map((cli) => `~/${cli}/skills/${installName}/SKILL.md`) }
  }
  // An item `x` of the marketplace "Night" gives "claude plugin install x@Night".
  const command = `claude plugin install ${installName}@${marketplace || 'Marketplace'}`
  return { heading: 'Will run', targets: [command], isCommand: true }
}

/** The item's folder on GitHub. */
export function sourceAddressOf({ repo, sourcePath }: MarketplaceItem): string {
  return `https://github.com/${repo || 'unknown/repo'}/tree/main/${sourcePath ?? ''}`
}
