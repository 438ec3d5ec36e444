/** Skills are instructions for a task, each in a folder with a `SKILL.md`. The coding CLIs share one library of them. */

export type CliId = 'claude' | 'codex' | 'gemini'

export type CliSkill = {
  name: string
  description: string
  version?: string
  /** The CLI in whose folder it was found first; `sources` names all that have it. */
  source: CliId
  sources: CliId[]
  /** Of its `SKILL.md`. */
  path: string
  /** The instructions. */
  content: string
  frontmatter: Record<string, string>
}

/** Of skills and folders, when they are brought from one CLI to the others. */
export type CopyResult = { copied: number; skipped: number; failed: number }

/** How the installation of a built-in skill goes. */
export type SkillStatus = {
  name: string
  state: 'pending' | 'downloading' | 'validating' | 'installed' | 'skipped' | 'failed'
  reason?: 'user-managed' | 'up-to-date'
  error?: string
}

export type SkillRequests = {
  'skills:list': () => CliSkill[]
  'skills:invoke': (name: string, args?: string) => string | null
  'skills:propagate': (name: string) => CopyResult
}

export type SkillPushes = {
  'tarvio:skill-status': [status: SkillStatus]
}
