/** Finds out from the words about an item what it is for. */

const MAX_TAGS = 2

/** In the order in which they count. A word with "…" stands for all that begin so. */
const TAG_WORDS: [tag: string, words: string][] = [
  ['Design', 'figma, ui, ux, design, sketch, prototype, wireframe, layout, css, style, visual'],
  ['Product', 'prd, roadmap, strategy, product, backlog, prioritis…, prioritiz…, feature request, user stor…'],
  ['Research', 'research, interview, insight, insights, survey, user study, ethnograph…, discover'],
  ['Docs', 'doc, docs, document, documents, writing, spec, specification, readme, markdown, technical writ…, content'],
  ['Spreadsheet', 'sheet, spreadsheet, xls, xlsx, csv, tabular, pivot, formula'],
  ['Slides', 'slide, slides, presentation, deck, ppt, pptx, keynote, pitch'],
  [
    'Analysis',
    'analysis, analyzis, analyse, analyze, analysing, analyzing, insight, metric, dashboard, report, reporting, data viz, statistic',
  ],
  ['Finance', 'financ…, accounting, budget, revenue, forecast, valuation, portfolio, investment'],
  ['Compliance', 'risk, audit, policy, compliance, regulat…, governance, sox, gdpr, hipaa'],
  ['Management', 'manag…, planning, meeting, ops, operations, team, workflow, project plan'],
  ['Automation', 'automat…, workflow, pipeline, ci cd, deploy, integrat…, orchestrat…, script'],
  ['Code', 'code, coding, program, develop, engineer, debug, refactor, test, testing, lint, linter'],
  ['Creative', 'creative, brainstorm, ideation, copywriting, storytelling, narrative'],
  ['Sales', 'sales, crm, prospect, lead, deal, pipeline, outreach, cold call, cold email'],
  ['Support', 'support, customer, helpdesk, ticket, troubleshoot, faq, knowledge base'],
  ['Security', 'secur…, vulnerabilit…, threat, encrypt, authenticat…, authoris…, authoriz…'],
  ['Data', 'data, database, sql, etl, warehouse, lake, ingest, transform, schema'],
  ['AI/ML', 'ai, ml, machine learn…, model, train, inference, llm, prompt, embed'],
]

/**
 * The lookbehind lets a match start only where a word starts, so "ui" is not found in "build".
 * Without the "g" flag a pattern remembers no position, so it can be tested again and again.
 */
const RULES = TAG_WORDS.map(([tag, words]) => ({ tag, pattern: new RegExp(`(?<!\\w)(?:${toPattern(words)})`, 'i') }))

/**
 * "Deploy code to a database" fits Automation, Code and Data; the order of the rules decides, so
 * Data is cut off. Text that fits no rule gives an empty list.
 */
export function deriveMarketplaceTags(name: string, description: string, path: string): string[] {
  const text = `${name} ${description} ${path}`
  return RULES.filter(({ pattern }) => pattern.test(text))
    .map(({ tag }) => tag)
    .slice(0, MAX_TAGS)
}

function toPattern(words: string): string {
  // A whole word must also end where it matches: "doc" is not found in "docker", while
  // "prioritis…" loses its sign, stays open and finds "prioritising".
  const patterns = words.split(', ').map((word) => (word.endsWith('…') ? word.slice(0, -1) : `${word}(?!\\w)`))
  // A space may be missing or repeated: "data viz" also finds "dataviz". Words go into the pattern
  // unescaped, so a sign with a meaning in regular expressions would act as one.
  return patterns.map((pattern) => pattern.replaceAll(' ', '\\s*')).join('|')
}
