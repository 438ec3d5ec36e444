/** What an agent has read and delivered, so that its next run looks for something new and heeds its reviewer. */
import type { AgentDescription } from './agent-description.ts'
import {
  listWorkspaceFiles,
  type RecordedAction,
  readRecordedActions,
  readTextFiles,
  readTranscriptEnd,
} from './agent-files.ts'
import { enterRun, type Ledger, type LedgerRun, NOTES_OF_RUNS, readRuns } from './ledger-file.ts'
import { findArtifactPaths, findReviewFeedback, findUrls } from './run-traces.ts'
import { firstDistinct, fold, joinParts, listLines, opening, shorten, shortenBlock } from './shortened.ts'
import { readToolUse } from './tool-use.ts'

/**
 * Writing and reading both go by this one description, so what a run enters is found again by the
 * next.
 */
const LEDGER: Ledger = {
  key: 'research-ledger',
  name: NOTES_OF_RUNS.research,
  description: 'Persistent source history, research outputs, and review feedback',
  introduction: `Managed by Tarvio. This ledger preserves source coverage and review feedback across runs.

## How To Use This Ledger
- Before research, scan prior source URLs and artifacts.
- Prefer new primary sources when the topic overlaps a prior run.
- Re-open prior URLs only for freshness checks, changed facts, or citation verification.
- Address the latest review feedback before resubmitting work.`,
  rule: 'Next-run guardrail: consult this ledger before browsing; avoid repeating prior URLs unless checking freshness, and address any review feedback before submitting.',
  maxRuns: 30,
  dash: '—',
  createdBy: 'research-memory-ledger',
  subject: 'source-history',
}

/**
 * Holds for a single entry as well as for the prompt.
 */
const MAX_REMARKS = 6
const URLS_OF_RUN = 24
const ARTIFACTS_OF_RUN = 12
/** The browser notes an action when it has ended. */
const EARLIER_ACTIONS_MS = 5_000

const RUNS_SHOWN = 8
/**
 * Over all the runs shown: eight with 24 each could bring 192.
 */
const URLS_SHOWN = 80
const ARTIFACTS_SHOWN = 30
const MAX_SECTION_LENGTH = 6_500

/**
 * What was found is returned even when nothing was written, so a caller must look at `wrote` to
 * know whether it was entered.
 */
export type ResearchEntry = {
  wrote: boolean
  reason?: 'not_research_like' | 'agent_closed'
  urls: string[]
  artifacts: string[]
  feedback: string[]
}

/** After each run. One that looked nothing up, made no documents and was not reviewed is not entered. */
export function writeResearchLedger(run: LedgerRun): ResearchEntry {
  const { agentDir, task, output, startedAt, config } = run
  // The record covers all of the agent's runs, so it is narrowed by time: for a run that started
  // at 100,000 ms, actions from 95,000 ms on count.
  const actions = readRecordedActions(agentDir).filter(({ time }) => time >= startedAt - EARLIER_ACTIONS_MS)
  const { calls, results } = readToolUse(run.events)
  // Addresses and documents may turn up in what was asked, what was answered, what a tool was
  // given or what it gave back.
  const texts = [task, output, ...calls.map(({ toolName, input }) => `${toolName} ${input}`), ...results]
  const urls = firstDistinct(urlsOf(actions, texts), URLS_OF_RUN)
  const artifacts = firstDistinct(findArtifactPaths(texts), ARTIFACTS_OF_RUN)
  // Remarks are taken only from the task and the output. Text that a tool has fetched may read
  // like a review without being one of this work.
  const feedback = firstDistinct([task, output].flatMap(findReviewFeedback), MAX_REMARKS)

  const found = { urls, artifacts, feedback }
  const foundNothing = urls.length + artifacts.length + feedback.length === 0
  // Anything found is enough for an entry, even from a failed run. With nothing found, a failed
  // run is left out, and another is entered only if the agent or its task is about research; its
  // entry then holds little more than the task and the outcome.
  if (foundNothing && (run.status === 'failed' || !isResearchLikeAgent(config, task))) {
    return { wrote: false, reason: 'not_research_like', ...found }
  }
  // The labels are read back later: FINDINGS looks for three of them alone on their line, and
  // readEntries removes the line that begins with "Task: ". Change them only together. A part
  // without content is false instead of an empty heading.
  const parts = [
    `Task: ${shorten(fold(opening(task)), 800) || '[empty task]'}`,
    feedback.length > 0 && `Review feedback:\n${listLines(feedback)}`,
    urls.length > 0 && `Source URLs:\n${listLines(urls)}`,
    artifacts.length > 0 && `Artifacts:\n${listLines(artifacts)}`,
    actions.length > 0 && `Browser actions: ${countActions(actions)}`,
    `Outcome:\n${shortenBlock(output, 1_200) || '[no output captured]'}`,
  ]
  const wrote = enterRun(LEDGER, run, parts, feedback.length > 0 ? ['review-feedback'] : [])
  return { wrote, ...(!wrote && { reason: 'agent_closed' }), ...found }
}

/**
 * The addresses from the browser come first, so they take the limited places before those merely
 * mentioned in a text.
 */
function* urlsOf(actions: RecordedAction[], texts: Iterable<string>): Generator<string> {
  for (const { urls } of actions) yield* urls
  yield* findUrls(texts)
}

function countActions(actions: RecordedAction[]): string {
  // Groups stand in the order in which their action first occurred: click, open, click gives
  // "click=2, open=1".
  const groups = Map.groupBy(actions, ({ action }) => action)
  return Array.from(groups, ([action, { length }]) => `${action}=${length}`).join(', ')
}

/**
 * Used only when there is no description of the agent, so the task alone has to decide.
 */
const RESEARCH_TASK =
  /\b(?:research|browse|web|sources?|article|market|competitor|latest|current|news|verify|review|audit|find|search)\b/i
/**
 * Narrower than the one above, and applied to the agent's description and the task alike. "Find
 * the latest prices" passes the first but not this one, so it doesn't make a described agent a
 * researcher.
 */
const RESEARCH_WORK =
  /\b(?:research|analyst|scout|monitor|audit|browser|browse|web|sources?|market|competitor|news|review|investigat\w*)\b/i
/**
 * Matches anywhere in a tool's name, since such names join words with underscores; `memory_search`
 * therefore counts as well.
 */
const RESEARCH_TOOL = /browser|network_fetch|web|search/i

/** Only such agents get the section in their prompt. */
export function isResearchLikeAgent(config: AgentDescription | undefined, task: string): boolean {
  if (!config) return RESEARCH_TASK.test(task)
  const { name, role, agentRole, goal, promptToFollow, tools } = config
  // The patterns have no g flag. With it, `test` would remember its position from one text to the
  // next and could miss a match.
  const isAbout = [name, role, agentRole, goal, promptToFollow, task].some((text) => text && RESEARCH_WORK.test(text))
  return isAbout || (tools?.allow ?? []).some((tool) => RESEARCH_TOOL.test(tool))
}

/** For the agent's prompt; empty when there is nothing to say. Without a ledger, its files tell of earlier runs. */
export function buildResearchMemorySection(agentDir: string, task: string): string {
  const entered = readRuns(agentDir, LEDGER)
  // Filtered before it is cut, so runs without findings don't use up the eight places.
  const runs = entered.filter((run) => FINDINGS.test(run)).slice(0, RUNS_SHOWN)
  // The files are searched only while the ledger has no entries at all. Entries without findings
  // don't lead there: they leave everything empty, and the section is dropped below.
  const known = entered.length > 0 ? readEntries(runs.join('\n\n')) : readFiles(agentDir)
  const { feedback, urls, artifacts } = known
  if (runs.length + feedback.length + urls.length + artifacts.length === 0) return ''
  const section = joinParts([
    '## Prior Research Memory',
    'This is persistent per-agent research memory. Use it before browsing or submitting work.',
    '- Search the prior source coverage before opening new pages.',
    '- Do not re-use already-covered URLs unless you are checking freshness or verifying a changed fact.',
    '- Read prior review feedback before generating or submitting another artifact.',
    task.trim() && `Current task: ${shorten(fold(opening(task)), 240)}`,
    feedback.length > 0 && `### Latest Review Feedback\n${listLines(feedback)}`,
    urls.length > 0 && `### Prior Source Coverage\n${listLines(urls)}`,
    artifacts.length > 0 && `### Prior Research Artifacts\n${listLines(artifacts)}`,
    `### Recent Research Runs\n${runs.join('\n\n') || FROM_FILES}`,
  ])
  // The limits on the single lists don't bound the whole, as 80 addresses and eight entries can
  // come to more than this.
  return shortenBlock(section, MAX_SECTION_LENGTH)
}

/** Of a run without any, the agent's continuity says as much. */
const FINDINGS = /^(?:Review feedback|Source URLs|Artifacts):$/m

/**
 * Stands in for the list of runs, which is empty at that point only when the findings came from
 * the files.
 */
const FROM_FILES =
  'No structured research ledger exists yet. The source coverage above was backfilled from existing browser recordings, transcripts, and workspace files.'

type Known = { feedback: string[]; urls: string[]; artifacts: string[] }

/**
 * Finds the remarks and addresses again in the text of the runs shown. Artifacts stay empty
 * because those runs are printed in full below and name them already. Addresses are searched for
 * in the whole text, so one given in a task is kept.
 */
function readEntries(text: string): Known {
  const withoutTasks = text.replace(/^Task: .*/gm, '') // in its one line, what was handed in follows the feedback
  return {
    feedback: firstDistinct(findReviewFeedback(withoutTasks), MAX_REMARKS),
    urls: firstDistinct(findUrls([text]), URLS_SHOWN),
    artifacts: [],
  }
}

function readFiles(agentDir: string): Known {
  const files = listWorkspaceFiles(agentDir)
  const { text, entries } = readTranscriptEnd(agentDir, 200_000)
  // Turned round so that the latest pages get the first of the 80 places.
  const newestFirst = readRecordedActions(agentDir).reverse()
  // A generator, so no file is read before the addresses of the browser's actions have been handed
  // on. Only 24 files are searched, though up to 30 are listed.
  const texts = (function* () {
    yield* readTextFiles(files.slice(0, 24))
    yield text
  })()
  return {
    feedback: firstDistinct(
      entries.flatMap(({ content }) => findReviewFeedback(content)),
      MAX_REMARKS,
    ),
    urls: firstDistinct(urlsOf(newestFirst, texts), URLS_SHOWN),
    artifacts: files.slice(0, ARTIFACTS_SHOWN),
  }
}
