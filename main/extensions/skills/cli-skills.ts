/** The skills of the three coding CLIs, read as one library. */
import { readdirSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { CliId, CliSkill } from '../../../window-bridge/skills.ts'
import { parseSkillFile, type SkillFile } from './skill-file.ts'

/** Whose version of a skill counts when several have it: the first. */
const CLIS: CliId[] = ['claude', 'codex', 'gemini']

export type CliDirs = Record<CliId, string>

export function locateCliDirs(homeFolder: string): CliDirs {
  return {
    claude: join(homeFolder, '.claude/skills'),
    codex: join(homeFolder, '.codex/skills'),
    gemini: join(homeFolder, '.gemini/skills'),
  }
}

/** In the order in which they were found. */
export function loadAllCliSkills(dirs: CliDirs): CliSkill[] {
  const skills = new Map<string, CliSkill>()
  for (const skill of CLIS.flatMap((cli) => scanSkillsDir(dirs[cli], cli))) {
    const known = skills.get(skill.name)
    if (!known) skills.set(skill.name, skill)
    else if (!known.sources.includes(skill.source)) known.sources.push(skill.source)
  }
  return [...skills.values()]
}

function scanSkillsDir(dir: string, source: CliId): CliSkill[] {
  return listFolders(dir).flatMap((folder) => {
    const path = join(folder, 'SKILL.md')
    if (!statOf(path)?.isFile()) return []
    const { frontmatter, content } = readSkill(path)
    const { name, description = '', version } = frontmatter
    return {
      name: name || basename(folder),
      description,
      ...(version && { version }),
      source,
      sources: [source],
      path,
      content,
      frontmatter,
    }
  })
}

/** Their paths, without hidden ones. */
export function listFolders(dir: string): string[] {
  try {
    const names = readdirSync(dir).filter((name) => !name.startsWith('.'))
    return names.map((name) => join(dir, name)).filter((path) => statOf(path)?.isDirectory())
  } catch {
    return []
  }
}

/** One that can't be read is still there. */
function readSkill(path: string): SkillFile {
  try {
    return parseSkillFile(path)
  } catch {
    return { frontmatter: {}, content: '' }
  }
}

function statOf(path: string) {
  try {
    return statSync(path)
  } catch {
    return null
  }
}
