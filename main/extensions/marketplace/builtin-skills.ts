/** The skills that can be installed without a network. Their texts stand in `builtin-skills/`, one file each. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { parseSkillText } from '../skills/skill-file.ts'

/**
 * Turns a fixed table of skill names into complete marketplace entries. The table is walked
 * collection by collection and slug by slug, and for each slug the text file of the same name is
 * read, its header yields the description, and the collection supplies author and repository.
 * Reading is synchronous and nothing is kept, so a second call reads all the files again.
 */
const MAX_DESCRIPTION_LENGTH = 260

type Collection = { author: string; repo: string; slugs: string[] }

/** In the order in which they are listed. */
const COLLECTIONS: Collection[] = [
  {
    author: 'Anthropic',
    repo: 'anthropics/skills',
    slugs: [
      'algorithmic-art',
      'brand-guidelines',
      'canvas-design',
      'claude-api',
      'doc-coauthoring',
      'docx',
      'frontend-design',
      'internal-comms',
      'mcp-builder',
      'pdf',
      'pptx',
      'skill-creator',
      'slack-gif-creator',
      'theme-factory',
      'web-artifacts-builder',
      'webapp-testing',
      'xlsx',
    ],
  },
  {
    author: 'tarvio (workflows)',
    repo: 'tarvio/workflow-skills',
    slugs: [
      'brainstorming',
      'dispatching-parallel-agents',
      'executing-plans',
      'finishing-a-development-branch',
      'receiving-code-review',
      'requesting-code-review',
      'subagent-driven-development',
      'systematic-debugging',
      'test-driven-development',
      'using-git-worktrees',
      'using-superpowers',
      'verification-before-completion',
      'writing-plans',
      'writing-skills',
    ],
  },
  {
    author: 'tarvio (engineering)',
    repo: 'tarvio/engineering-skills',
    slugs: [
      'accessibility-wcag',
      'api-design-patterns',
      'authentication-patterns',
      'aws-cloud-patterns',
      'ci-cd-pipelines',
      'continuous-learning',
      'data-engineering',
      'database-optimization',
      'devops-automation',
    ],
  },
]

export function readBuiltinSkills(): MarketplaceItem[] {
  // A slug and its file belong together: if one file is missing, readFileSync throws, nothing here
  // catches it, and the caller gets no list at all.
  return COLLECTIONS.flatMap((collection) => collection.slugs.map((slug) => readBuiltinSkill(collection, slug)))
}

function readBuiltinSkill({ author, repo }: Collection, slug: string): MarketplaceItem {
  const text = readFileSync(join(import.meta.dirname, 'builtin-skills', `${slug}.md`), 'utf8')
  // A header without a description gives an empty one. Below, a pair of enclosing quotes is taken
  // off before the cut, so that the closing quote of a long text is still there to match.
  const description = parseSkillText(text).frontmatter['description'] ?? ''
  // For the slug "pdf" this is "skills/pdf", and the id becomes "anthropics/skills/skills/pdf".
  const sourcePath = `skills/${slug}`
  return {
    id: `${repo}/${sourcePath}`,
    name: slug,
    description: description.replace(/^"(.*)"$/s, '$1').slice(0, MAX_DESCRIPTION_LENGTH),
    version: '1.0.0',
    author,
    marketplace: 'Bundled Skills',
    repo,
    sourcePath,
    installName: slug,
    category: 'Skills',
    tags: ['bundled', 'offline-ready', author.toLowerCase()],
    isSkillMd: true,
    source: 'tarvioOfficial',
    installType: 'skill-file',
    repoUrl: `https://github.com/${repo}/tree/main/${sourcePath}`,
    stars: 0,
    bundledSkillMd: text,
  }
}
