/** What a text must not bring into a skill when an agent writes it: the next run would follow it without a second thought. */

const DEFAULT_MAX_BYTES = 50 * 1024

/**
 * Matched at the very start of a header line and with its colon, so an indented key or a longer
 * name does not count.
 */
const REQUIRED_VARIABLES = 'required_environment_variables:'

const DANGEROUS_TEXTS = [
  'rm -rf',
  'eval(',
  'Function(',
  'child_process.exec',
  'spawn(',
  'os.system',
  'subprocess.',
  'import os',
  '__import__',
  "require('child_process')",
  'require("child_process")',
]
/**
 * The dot does not match a line break, so the download and the pipe must stand on one line. The
 * closing \b lets "| shasum" pass.
 */
const DANGEROUS_COMMANDS = [/curl\s+\S.*\|\s*sh\b/, /wget\s+\S.*\|\s*sh\b/]

export type SkillScanRule =
  'path-traversal' | 'binary-content' | 'file-too-large' | 'dangerous-code-pattern' | 'required-env-vars-modified'
export type SkillScanResult = { ok: true } | { ok: false; rule: SkillScanRule; message: string }

type SkillWrite = {
  skillName: string
  newContent: string
  /** null for a new skill. */
  prevContent: string | null
}

export function validateSkillWrite(
  { skillName, newContent, prevContent }: SkillWrite,
  environment = process.env,
): SkillScanResult {
  const refuse = (rule: SkillScanRule, message: string) => ({ ok: false, rule, message }) as const
  // A list of what is allowed: no dot, slash or backslash can get through, and the plus sign
  // refuses an empty name.
  if (!/^[A-Za-z0-9 _-]+$/.test(skillName)) {
    return refuse('path-traversal', `Skill name "${skillName}" contains disallowed characters or path components.`)
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(newContent)) {
    // Tab, line feed and carriage return are not in the class above, so ordinary text with either
    // kind of line break passes.
    return refuse('binary-content', 'Skill content contains non-printable bytes; only text is allowed.')
  }
  // Bytes, not characters: 25,600 times "é" is 51,200 bytes and just fits the default ceiling,
  // while one more character is too much.
  const size = Buffer.byteLength(newContent)
  const ceiling = readMaxBytes(environment)
  if (size > ceiling) {
    return refuse('file-too-large', `Skill content is ${size} bytes; ceiling is ${ceiling} bytes.`)
  }
  const pattern = findNewDanger(newContent, prevContent ?? '')
  if (pattern !== null) {
    return refuse('dangerous-code-pattern', `Skill content introduces a dangerous pattern: "${pattern}".`)
  }
  const required = readRequiredVariables(newContent)
  // Dropping the field is allowed, since null skips the comparison. Adding it, or altering its
  // lines in any way, even just their order, is refused.
  if (required !== null && required !== readRequiredVariables(prevContent ?? '')) {
    return refuse(
      'required-env-vars-modified',
      'Skill frontmatter added or changed required_environment_variables — not allowed from skill_manage.',
    )
  }
  return { ok: true }
}

function readMaxBytes(environment: NodeJS.ProcessEnv): number {
  // A value that is missing, not a number, zero or negative gives the default.
  const ceiling = Number(environment.TARVIO_SKILL_MAX_BYTES || Number.NaN)
  return Number.isFinite(ceiling) && ceiling > 0 ? ceiling : DEFAULT_MAX_BYTES
}

/** What stood there before may stay. */
function findNewDanger(content: string, previous: string): string | null {
  // What counts is whether a pattern is new, not how often it occurs. A skill that already has "rm
  // -rf" may repeat it, but may not gain "eval(".
  const text = DANGEROUS_TEXTS.find((danger) => content.includes(danger) && !previous.includes(danger))
  if (text !== undefined) return text
  for (const command of DANGEROUS_COMMANDS) {
    const match = command.exec(content)
    // Neither expression has the g flag, so exec and test keep no position between calls.
    if (match && !command.test(previous)) return match[0]
  }
  return null
}

/** The field of the header with all of its lines, as it is written. */
function readRequiredVariables(text: string): string | null {
  const header = /^---\r?\n([\s\S]*?)^---\r?$/m.exec(text)
  // The m flag is needed to find the closing dashes at the start of a line, but it also lets the
  // match begin further down. A block that does not open the text is no header.
  const lines = header?.index === 0 ? header[1]!.split(/\r?\n/) : []
  const start = lines.findIndex((line) => line.startsWith(REQUIRED_VARIABLES))
  if (start < 0) return null
  // The field runs until a line that starts with neither a blank nor a dash. The dash is there
  // because YAML lets list items stand without indentation under their key.
  const end = lines.findIndex((line, index) => index > start && !/^[ \t-]/.test(line))
  return [lines[start]!.slice(REQUIRED_VARIABLES.length), ...lines.slice(start + 1, end < 0 ? lines.length : end)].join(
    '\n',
  )
}
