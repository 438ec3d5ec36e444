/*
 * Checks the system prompt against a table of situations, each with pieces of text that it must
 * and must not contain. One test walks the table, fills what a row leaves out with defaults and
 * builds a fresh prompt over fixed functions for it. Since it looks only for inclusion, the text
 * around the listed pieces can change without breaking a row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AssistantMode } from '../../../window-bridge/chat.ts'
import { type Organisations, SystemPrompt } from './system-prompt.ts'

/**
 * Acme has a division and Beta none, Bob has a status and Ada none, so both forms of each line can
 * appear. Ada's role holds a line break and more than 80 characters: joined it begins with the 9
 * characters "You sell ", which leaves room for 71 of the 100 letters.
 */
const organisations: Organisations = {
  orgs: [
    { id: 'o1', name: 'Acme' },
    { id: 'o2', name: 'Beta' },
  ],
  divisions: [{ name: 'Sales', orgId: 'o1' }],
  agents: [
    { id: 'a1', name: 'Ada', role: `You\nsell ${'x'.repeat(100)}`, orgId: 'o1' },
    { id: 'a2', name: 'Bob', status: 'running', orgId: 'o2' },
  ],
}
const nobody: Organisations = { orgs: [], divisions: [], agents: [] }
/**
 * Must agree word for word with the text in system-prompt.ts; otherwise the rows that forbid it
 * would pass without proving anything.
 */
const FALLBACK = '(No active org pushed yet — fall back to default-org for new resources.)'
const NO_AGENTS = '<current_agents>No agents exist yet.</current_agents>'

const prompts: {
  about: string
  data?: Organisations
  /**
   * Left out, it becomes null below, so agents of both organisations are listed.
   */
  org?: string
  mode?: string
  isOutside?: boolean
  has: string[]
  lacks: string[]
}[] = [
  {
    about: 'the organisation that the user looks at, and its agents alone',
    org: 'o1',
    has: [
      '- id=o1 name="Acme" divisions=[Sales]',
      '- id=o2 name="Beta" (no divisions yet)',
      'ACTIVE ORGANIZATION: "Acme" (id: o1).',
      `- id=a1 name="Ada" status=idle role="You sell ${'x'.repeat(71)}"`,
    ],
    lacks: ['Bob', FALLBACK],
  },
  { about: 'no organisation that is gone', org: 'gone', has: [FALLBACK, NO_AGENTS], lacks: ['ACTIVE ORGANIZATION'] },
  { about: 'an empty workspace', data: nobody, has: ['- (none)', FALLBACK, NO_AGENTS], lacks: [] },
  {
    about: 'the mode, the folder, the accounts and the skills',
    mode: 'code',
    has: [
      'Today is Saturday, January 2, 2027 (',
      '- CODE MODE:',
      'Working directory: /work\nCommands, lists of files and searches begin in the home directory unless',
      'Connected account tools:\n- Gmail (ada@example.com)\n',
      `Available skills you can invoke:\n- audit: Checks a site. Use before a launch\n- blog: ${'x'.repeat(250)}\n`,
      '/agents/{id}/skills/*.md',
    ],
    lacks: ['- Slack', 'AGENT MODE', 'Chat mode'],
  },
  {
    about: 'ordinary chat in an unknown mode',
    mode: 'build',
    has: ['- Chat mode:'],
    lacks: ['CODE MODE', 'tarvio-attach'],
  },
  { about: 'how a phone gets a file', isOutside: true, has: ['[tarvio-attach: "<absolute path>"]'], lacks: [] },
]

test('the instructions tell of the workspace as it is', () => {
  // These defaults apply to each row anew, and only to fields that the row omits.
  for (const { about, data = organisations, org = null, mode = 'chat', isOutside = false, has, lacks } of prompts) {
    const prompt = new SystemPrompt({
      getOrganisations: () => data,
      getActiveOrgId: () => org,
      listSkills: () => [
        { name: 'audit', description: 'Checks a site.\nUse before a launch' },
        { name: 'blog', description: 'x'.repeat(300) },
      ],
      getAgentsFolder: () => '/agents',
      getOrbsFolder: () => '/orbs',
      // Months count from 0, so this is the start of January 2 in local time, the day that the row
      // about code mode expects.
      now: () => new Date(2027, 0, 2).getTime(),
    })
    const account = { provider: '', accessToken: null, refreshToken: null }
    const text = prompt.buildSystemPrompt({
      mode: mode as AssistantMode,
      connectors: [
        { ...account, id: 'gmail', name: 'Gmail', userEmail: 'ada@example.com' },
        { ...account, id: 'slack', name: 'Slack', userEmail: null },
      ],
      projectPath: '/work',
      isOutside,
    })
    // The message names the row and the piece, as one test covers the whole table.
    for (const part of has) assert.ok(text.includes(part), `${about}: ${part}`)
    for (const part of lacks) assert.ok(!text.includes(part), `${about}, without ${part}`)
  }
})
