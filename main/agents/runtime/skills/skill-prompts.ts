/** What an agent is told about its skills. It gets their names, and loads the one that its task asks for. */
import type { AgentSkillRecord } from '../../../../window-bridge/agent-skills.ts'
import { listForPrompt } from '../markdown-files.ts'

const MANIFEST_HEAD = `## Primary Skills (your SOPs — check these first)
These are your specialized procedures. Whenever your task is even loosely related to one of them, load it first, before you do anything else.`
const LOAD_BY_PATH = 'They are markdown files at the absolute paths below: load them with the Read tool.'
const LOAD_BY_NAME =
  'The list below shows the name and what each one is for. Call the read_skill tool with its name to load the full procedure.'

/** With the paths for a coding CLI, which has no tool for skills. Empty without any skill. */
export function buildAgentSkillsManifest(skills: AgentSkillRecord[], { includePaths = false } = {}): string {
  if (skills.length === 0) return ''
  const lines = listForPrompt(skills).map((line, index) =>
    includePaths ? `${line} [${skills[index]!.filePath}]` : line,
  )
  return `${MANIFEST_HEAD} ${includePaths ? LOAD_BY_PATH : LOAD_BY_NAME}\n\n${lines.join('\n')}\n`
}

export function buildSkillMaintenancePrompt(): string {
  return `## Skill Maintenance
You can edit your own skills with the skill_manage tool, to fix a skill that you saw go wrong in this run.

Only patch when ALL of these are true:
- The skill itself was the cause of what went wrong.
- There is direct evidence for it from this run.
- The fix is small and surgical.

Do NOT patch:
- To make a skill that works better in general.
- For a failure that happened once.
- When you are not confident that the skill is what broke.

If unsure: don't patch. Patching is permanent and silently changes how every future run uses this skill.
You may make at most 2 skill_manage calls per run. The third will be rejected.`
}
