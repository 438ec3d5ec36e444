/** Ready-made agents as they are written down, group by group, and the catalogue entries that are made of them. */
import type { AgentCatalogEntry } from '../../../../window-bridge/agent-catalog.ts'
import { AGENT_SPEC_FORMAT, type AgentSpec, type AgentSpecPermissions } from '../../../../window-bridge/agent-specs.ts'

export type Template = {
  /** Unique among all groups. */
  slug: string
  name: string
  /** When it isn't the group's. */
  category?: string
  /** The service that it is made for. */
  vendor: string
  tags: string[]
  /** Only for the catalogue. */
  moreTags?: string[]
  /** For the catalogue; the agent itself carries the summary. */
  description: string
  summary: string
  role: string
  goal: string
  /** Paragraphs. */
  instructions: string[]
  connectors: string[]
  /** MCP servers that go well with it. */
  servers?: string[]
  /** Without one it works only when it is asked to. */
  schedule?: string
  fetchesPages?: true
  permissions?: (keyof AgentSpecPermissions)[]
  dailyTokens: number
  /** What it knows from the beginning. */
  lessons: { title: string; tool: string; rule: string }[]
  /** Its folder in the registry, when it isn't named like the template. */
  folder?: string
}

export type TemplateGroup = {
  /** In the registry. */
  folder: string
  category?: string
  /** When it isn't named like the category. */
  department?: string
  templates: Template[]
}

const REGISTRY = 'https://github.com/tarvio/agent-registry/tree/main'
const VERSION = '1.0.0'

type Publisher = { namespace: string; author: string }

export function templateEntries(group: TemplateGroup, { namespace, author }: Publisher): AgentCatalogEntry[] {
  return group.templates.map((template) => {
    const { slug, name, description, connectors, servers, tags, moreTags = [], vendor } = template
    const category = template.category ?? group.category ?? ''
    return {
      id: `${namespace}/${slug}`,
      name,
      description,
      author,
      category,
      requiredConnectors: connectors,
      tags: [...tags, ...moreTags],
      source: 'official',
      vendor,
      repoUrl: `${REGISTRY}/${template.folder ?? `${group.folder}/${slug}`}`,
      recommendedMcps: servers ?? [],
      config: specOf(template, author, group.department ?? category),
    }
  })
}

function specOf(template: Template, author: string, department: string): AgentSpec {
  const { name, summary, role, goal, instructions, connectors, schedule, permissions = [], tags, lessons } = template
  return {
    format: AGENT_SPEC_FORMAT,
    name,
    description: summary,
    author,
    version: VERSION,
    role,
    department,
    goal,
    systemPrompt: instructions.join('\n\n'),
    tools: ['notify_user', 'message_main', ...(template.fetchesPages ? ['network_fetch'] : [])],
    requiredConnectors: connectors,
    ...(schedule && { schedule }),
    permissions: {
      canSpawnAgents: false,
      canAccessBrowser: permissions.includes('canAccessBrowser'),
      canAccessFilesystem: permissions.includes('canAccessFilesystem'),
      approvalRequired: permissions.includes('approvalRequired'),
    },
    tokenBudget: { daily: template.dailyTokens },
    tags,
    playbook: lessons.map(({ title, tool, rule }) => ({
      pattern: rule,
      success: true,
      toolsUsed: [tool],
      taskSummary: title,
    })),
  }
}
