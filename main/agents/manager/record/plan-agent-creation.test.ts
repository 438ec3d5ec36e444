/*
 * Checks inferAgentRole, scheduleToCron and planAgentCreation by plain input and expected output.
 * The two tables become one test per row, each named after its title or schedule, so a failure
 * tells at once which text is read differently. The last test goes through whole requests: one
 * that is completed, a manager, the tools that are added, and one with several mistakes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import { inferAgentRole } from '../../agent-roles.ts'
import { planAgentCreation } from './plan-agent-creation.ts'
import { scheduleToCron } from './schedule-to-cron.ts'

/**
 * Letters within a word must not count: "Detector" and "directories" contain "cto", and
 * "Voiceover" contains "ceo". Nor is it enough that a post is mentioned: "Assistant to the CEO" is
 * general, while "You're the CEO of a bakery" is ceo.
 */
const roles = {
  'Marketing Director': 'cto',
  'Deputy CTO': 'cto',
  'Calendar Conflict Detector': 'general',
  'Voiceover artist': 'general',
  'DevOps Engineer': 'engineer',
  'Head of Ops': 'operations',
  'Watches the prices of other shops': 'general',
  'Sums up the latest news': 'general',
  'Collects testimonials': 'general',
  'Cleans up directories': 'general',
  'Finds CEOs to write to': 'general',
  'CEO assistant': 'general',
  [`Reads code. ${'Looks at each line. '.repeat(20)}Warns CTO and CEO`]: 'general',
  Poet: 'general',
  "You're the CEO of a bakery": 'ceo',
  'I want you to be the CEO of my shop': 'ceo',
  'Your role is CEO of the bakery': 'ceo',
  'Takes the role of our CTO': 'cto',
  'Leads my marketing team as CMO': 'cmo',
  'Assistant to the CEO': 'general',
  'Tells me when the managing director of Acme writes': 'general',
  "Answers the CEO's mail. Secretary": 'general',
}

for (const [title, role] of Object.entries(roles)) {
  test(`the title "${title}" stands for the role ${role}`, () => assert.equal(inferAgentRole(title), role))
}

/**
 * The null rows hold the limits: 90 minutes do not fit into the minute field, and "constructor"
 * would be found on any plain object if the phrases were looked up without an own-key check.
 */
const schedules: [schedule: string, cron: string | null][] = [
  [' Every 15  Minutes', '*/15 * * * *'],
  ['every 60 minutes', '0 * * * *'],
  ['every 90 minutes', null],
  ['every 0 hours', null],
  ['every 24 hours', '0 0 * * *'],
  ['weekly', '0 9 * * 1'],
  ['every minute', '* * * * *'],
  ['Daily', '0 9 * * *'],
  ['every weekday at 8:05', '5 8 * * 1-5'],
  ['Mondays at 5 PM', '0 17 * * 1'],
  ['every day at 12am', '0 0 * * *'],
  ['daily at 25', null],
  ['0 8 * * MON', '0 8 * * mon'],
  ['@daily', null],
  ['5', null],
  ['2027-01-01T00:00:00', null],
  ['constructor', null],
  ['', null],
]
for (const [schedule, cron] of schedules) {
  test(`the schedule "${schedule}" is ${cron ?? 'not understood'}`, () => assert.equal(scheduleToCron(schedule), cron))
}

test('a request is completed, or all that is wrong with it is told at once', () => {
  // The goal is left out and taken from the role, the name loses its spaces, and the empty tool is
  // dropped.
  const researcher = planAgentCreation({
    name: ' Rea ',
    role: 'research of papers',
    schedule: 'daily',
    tools: ['x', ''],
  })
  assert.partialDeepStrictEqual(researcher, {
    ok: true,
    plan: {
      goal: 'research of papers',
      departmentName: 'Research',
      isManager: false,
      permissions: { canAccessBrowser: false, canSpawnAgents: false },
      tools: ['x', 'notify_user', 'message_main'],
      systemPromptPreview:
        'You are Rea, a research of papers in the Research department. Your goal: research of papers. You have access ' +
        'to: x, notify_user, message_main. You run on schedule 0 9 * * *. Daily token budget: 50,000.',
    },
  })
  // The given agentRole decides here, not the text "money": its rank makes Finn a manager, and the
  // permissions follow from that.
  const cfo = planAgentCreation({ name: 'Finn', role: 'money', agentRole: 'cfo' })
  assert.partialDeepStrictEqual(cfo, {
    plan: { isManager: true, permissions: { canAccessBrowser: true, canSpawnAgents: true, canDeleteAgents: false } },
  })
  // Gives false for a refused request, so the comparison fails visibly instead of throwing.
  const toolsWith = (...tools: string[]) => {
    const answer = planAgentCreation({ name: 'Sam', role: 'Looks after my mail', tools })
    return answer.ok && answer.plan.tools
  }
  assert.deepEqual(toolsWith(), ['connector_api', 'notify_user', 'message_main'])
  // Naming only a tool that is added anyway counts as choosing none, so connector_api stays. A
  // real choice such as db_query takes its place.
  assert.deepEqual(toolsWith('notify_user'), ['connector_api', 'notify_user', 'message_main'])
  assert.deepEqual(toolsWith('db_query'), ['db_query', 'notify_user', 'message_main'])
  const adapterType = 'claude' as AgentAdapterType // as models write it
  // A budget of 0 has to reach the check and not be replaced by the default. The goal causes no
  // error, since the role "x" stands in for it.
  assert.deepEqual(planAgentCreation({ role: 'x', schedule: 'now and then', budgetPerDay: 0, adapterType }), {
    ok: false,
    errors: [
      'Agent name is required.',
      'Schedule "now and then" is not a valid cron expression. Use e.g. "*/30 * * * *" or "every 30 minutes".',
      'Adapter type "claude" is unknown. Use one of openai_inprocess, claude_local, codex_local, gemini_local.',
      'Budget must be a positive number of tokens.',
    ],
    missingConnectors: [],
  })
})
