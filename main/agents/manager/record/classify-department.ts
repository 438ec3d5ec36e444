/** The first row of which a word stands in the text wins. */
const WORDS_OF_DEPARTMENTS: [department: string, words: string[]][] = [
  ['Sales', ['sales', 'lead', 'leads', 'crm', 'pipeline', 'prospecting', 'outreach', 'cold email', 'coldemail']],
  [
    'Marketing',
    [
      'marketing',
      'social media',
      'blog',
      'content',
      'seo',
      'ad',
      'ads',
      'campaign',
      'campaigns',
      'newsletter',
      'brand',
    ],
  ],
  [
    'Operations',
    [
      'email',
      'emails',
      'inbox',
      'mailbox',
      'calendar',
      'scheduling',
      'gcal',
      'operation',
      'operations',
      'ops',
      'monitor',
      'report',
      'compliance',
    ],
  ],
  [
    'Engineering',
    ['engineering', 'devops', 'infra', 'deploy', 'build', 'ci/cd', 'cicd', 'code', 'pull request', 'repo'],
  ],
  ['Support', ['customer support', 'helpdesk', 'ticket', 'tickets', 'zendesk', 'intercom']],
  ['Finance', ['finance', 'accounting', 'invoice', 'invoices', 'expense', 'expenses', 'bookkeeping']],
  ['Research', ['research', 'analysis', 'analytics', 'insights']],
  ['Design', ['design', 'ux', 'ui', 'figma', 'prototype']],
]
/**
 * The word boundaries keep short words from matching inside longer ones: "ad" is found in "run an
 * ad" but not in "read". Words go into the pattern unescaped, so a new one with a character such
 * as "+" or "." would need escaping.
 */
const DEPARTMENTS = WORDS_OF_DEPARTMENTS.map(([name, words]) => ({
  name,
  words: new RegExp(`\\b(${words.join('|')})\\b`),
}))

/**
 * Row order settles texts that fit several departments: "Email campaign report" becomes Marketing,
 * as "campaign" is reached before "email" and "report" in Operations. Empty text matches no row
 * and gives General.
 */
export function classifyDepartment(text: string): string {
  // The patterns are lower case and match case-sensitively.
  const description = text.toLowerCase()
  return DEPARTMENTS.find(({ words }) => words.test(description))?.name ?? 'General'
}
