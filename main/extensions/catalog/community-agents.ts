/** Agents that are written as the documents of coding CLIs. Their texts stand in `community/`, one file each. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentCatalogEntry } from '../../../window-bridge/agent-catalog.ts'
import { AGENT_SPEC_FORMAT } from '../../../window-bridge/agent-specs.ts'
import { parseSkillText } from '../skills/skill-file.ts'

/**
 * Cuts the description only; the goal keeps the whole text.
 */
const MAX_DESCRIPTION_LENGTH = 260
const DAILY_TOKENS = 60_000
/** For a document that names none. */
const USUAL_TOOLS = ['notify_user', 'message_main']

type Collection = {
  /** Begins the ids of its agents. */
  key: string
  author: string
  repo: string
  /** Names of documents, by category. */
  agents: [category: string, names: string[]][]
}

/** In the order in which they are listed. */
const COLLECTIONS: Collection[] = [
  {
    key: 'tarvio',
    author: 'Tarvio Community',
    repo: 'tarvio/community-agents',
    agents: [
      [
        'Engineering',
        [
          'api-designer',
          'backend-developer',
          'powershell-5.1-expert',
          'powershell-7-expert',
          'python-pro',
          'powershell-module-architect',
          'powershell-ui-architect',
          'readme-generator',
        ],
      ],
      ['Operations', ['blockchain-developer', 'embedded-systems']],
    ],
  },
  {
    key: 'tarvio-experts',
    author: 'tarvio-experts',
    repo: 'tarvio/expert-agents',
    agents: [
      [
        'Engineering',
        [
          'electron-expert',
          'elk-expert',
          'erlang-expert',
          'expo-expert',
          'express-expert',
          'laravel-expert',
          'liquibase-expert',
          'loki-expert',
          'lua-expert',
          'mariadb-expert',
          'mocha-expert',
        ],
      ],
    ],
  },
  {
    key: 'tarvio-plugins',
    author: 'tarvio-plugins',
    repo: 'tarvio/plugin-agents',
    agents: [
      [
        'Operations',
        [
          'screen-reader-testing',
          'team-debugger',
          'team-implementer',
          'team-lead',
          'team-reviewer',
          'backend-architect',
        ],
      ],
    ],
  },
]

/** These documents are skills, whose files all have one name. */
const SKILLS = new Set(['screen-reader-testing'])

/**
 * Reads the documents synchronously, in the order of the collections. The catalogue calls this
 * while its module loads, so one listed name without a file throws and makes that import fail.
 */
export function readCommunityAgents(): AgentCatalogEntry[] {
  return COLLECTIONS.flatMap((collection) =>
    collection.agents.flatMap(([category, names]) => names.map((name) => readAgent(name, category, collection))),
  )
}

/**
 * One document gives both the listed entry and the spec in its `config`. For 'lua-expert' of
 * 'tarvio-experts' the slug is 'tarvio-experts-lua-expert' and the id
 * 'tarvio-experts/tarvio-experts-lua-expert'.
 */
function readAgent(name: string, category: string, { key, author, repo }: Collection): AgentCatalogEntry {
  // All collections share one folder, so a name used in two of them would read the same file.
  const text = readFileSync(join(import.meta.dirname, 'community', `${name}.md`), 'utf8')
  const { frontmatter, content } = parseSkillText(text)
  // A skill takes 'SKILL' in place of its name, as in 'tarvio-plugins/tarvio-plugins-SKILL'. A
  // second skill in the same collection would get the same id.
  const file = SKILLS.has(name) ? 'SKILL' : name
  const slug = `${key}-${file}`
  // Takes off quotes only when a pair encloses the whole text, which may span several lines.
  // Without a description this is empty: the listed description is then empty too, and the goal in
  // `config` becomes a sentence made from the name, such as 'Specialist lua-expert subagent.'
  const goal = (frontmatter['description'] ?? '').replace(/^"(.*)"$/s, '$1')
  const description = goal.slice(0, MAX_DESCRIPTION_LENGTH)
  // Splitting an empty text gives one empty string, not an empty list. That is why `config` asks
  // whether any item is filled before it takes these tools, and else falls back to the usual ones.
  // 'Read, Glob' gives 'Read' and 'Glob'.
  const tools = (frontmatter['tools'] ?? '').split(',').map((tool) => tool.trim())
  // The prompt is the parsed content, while the skill file holds the whole text with its front
  // matter. The connectors are empty here in both places, and the catalogue fills both from one
  // list when it completes the entry.
  return {
    id: `${key}/${slug}`,
    name,
    description,
    author,
    category,
    requiredConnectors: [],
    tags: ['community', 'subagent', key, category.toLowerCase()],
    source: 'community',
    repoUrl: `https://github.com/${repo}/blob/main/${SKILLS.has(name) ? `${name}/SKILL` : name}.md`,
    recommendedMcps: [],
    stars: 0,
    config: {
      format: AGENT_SPEC_FORMAT,
      name,
      description,
      author,
      version: '1.0.0',
      role: name,
      department: category,
      goal: goal || `Specialist ${name} subagent.`,
      systemPrompt: content,
      tools: tools.some(Boolean) ? tools.filter(Boolean) : USUAL_TOOLS,
      requiredConnectors: [],
      permissions: {
        canSpawnAgents: false,
        canAccessBrowser: false,
        canAccessFilesystem: true,
        approvalRequired: false,
      },
      tokenBudget: { daily: DAILY_TOKENS },
      tags: ['community', 'subagent'],
      playbook: [],
      skillFiles: [{ name: slug, content: text }],
    },
  }
}
