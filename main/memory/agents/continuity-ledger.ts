/** How an agent's runs went, so that the next one goes on where they ended and asks nothing twice. */
import { latestMessageIn } from '../../deliveries/delivery-texts.ts'
import { listWorkspaceFiles, readTextFiles, readTranscriptEnd, type TranscriptEntry } from './agent-files.ts'
import {
  enterRun,
  FORGETTING_MARK,
  hasForgotten,
  isFromUser,
  type Ledger,
  type LedgerRun,
  NOTES_OF_RUNS,
  readRuns,
} from './ledger-file.ts'
import { findArtifactPaths, findOpenQuestions, findUrls } from './run-traces.ts'
import { cleanLine, firstDistinct, joinParts, listLines, opening, shorten, shortenBlock } from './shortened.ts'
import { readToolUse } from './tool-use.ts'

/**
 * The key gives both names: the file continuity-ledger.md and memories such as
 * continuity-ledger:run-1. readRuns takes the rule out by its exact words, so runs entered under
 * another wording would carry theirs into the prompt.
 */
const LEDGER: Ledger = {
  key: 'continuity-ledger',
  name: NOTES_OF_RUNS.continuity,
  description: 'Persistent task context, user clarifications, outcomes, and open questions',
  introduction: `Managed by Tarvio. This ledger preserves each agent's task continuity across refreshed model sessions.

## How To Use This Ledger
- Check the latest user/task clarification before asking what company, project, client, target, or thing to work on.
- Use the most recent explicit user answer as canonical until the user changes it.
- If the missing context was never answered, do not invent a random target. Ask once or wait.
- Carry forward unfinished work, open questions, files, reviewer feedback, and prior outcomes.`,
  rule: 'Next-run continuity rule: use the latest explicit user clarification above as canonical. Do not ask again for a company/project/target that the user already specified.',
  maxRuns: 40,
  dash: '-',
  createdBy: 'agent-continuity-ledger',
  subject: 'run-history',
}

/**
 * Limits for what a single run enters; the one for questions holds for the prompt as well.
 */
const MAX_QUESTIONS = 8
const URLS_OF_RUN = 16
const ARTIFACTS_OF_RUN = 12
const TOOLS_OF_RUN = 10

/**
 * Limits for the prompt, counted across the shown runs together: ten runs that list 16 addresses
 * each offer 160, of which 48 distinct ones are taken at most.
 */
const RUNS_SHOWN = 10
const MESSAGES_SHOWN = 8
const SHOWN_OF_MESSAGE = 240
const URLS_SHOWN = 48
const ARTIFACTS_SHOWN = 24
const ENTRIES_SHOWN = 16
/** What was said last is worth more than a list of files. */
const MIN_ENTRIES_SHOWN = 5
const MAX_SECTION_LENGTH = 7_500

/**
 * The reason is there just when wrote is false. After agent_closed the lists still hold what the
 * run contained; after empty_run they are empty.
 */
export type ContinuityEntry = {
  wrote: boolean
  reason?: 'empty_run' | 'agent_closed'
  urls: string[]
  artifacts: string[]
  openQuestions: string[]
}

/** After each run that had a task or an output. */
export function writeContinuityLedger(run: LedgerRun): ContinuityEntry {
  const { source, requestedBy } = run
  const task = latestMessageIn(run.task.trim()) // behind a long report, it would be cut off
  const output = run.output.trim()
  if (!task && !output) return { wrote: false, reason: 'empty_run', urls: [], artifacts: [], openQuestions: [] }

  const { calls, results, counts } = readToolUse(run.events)
  // Task and output stand first, so their addresses and files come ahead of those from tools when
  // the limits cut the lists.
  const texts = [task, output, ...calls.map(({ input }) => input), ...results]
  const urls = firstDistinct(findUrls(texts), URLS_OF_RUN)
  const artifacts = firstDistinct(findArtifactPaths(texts), ARTIFACTS_OF_RUN)
  // Questions are sought in the output alone: one in the task is the user's, and the run was there
  // to answer it.
  const openQuestions = firstDistinct(findOpenQuestions(output), MAX_QUESTIONS)
  // Most used first. The sort is stable, so tools with equal counts keep the order in which they
  // were counted.
  const tools = [...counts].sort(([, a], [, b]) => b - a).slice(0, TOOLS_OF_RUN)

  const requester = requestedBy ? ` requestedBy=${requestedBy}` : ''
  // Labels and order are read back from the text, so change them together with their readers:
  // isFromUser expects Source right after Run, hasForgotten expects its mark right before Status,
  // and TASK ends at the labels that may follow the task. Without a given status, an output that
  // begins with "error:" in any case counts as failed.
  const parts = [
    (source || requester) && `Source: ${source || 'unknown'}${requester}`,
    run.hasForgotten === true && FORGETTING_MARK,
    `Status: ${run.status ?? (/^error:/i.test(output) ? 'failed' : 'success')}`,
    `Task / trigger:\n${shortenBlock(task, 1_000) || '[empty task]'}`,
    openQuestions.length > 0 && `Open questions asked:\n${listLines(openQuestions)}`,
    artifacts.length > 0 && `Files / artifacts:\n${listLines(artifacts)}`,
    urls.length > 0 && `Referenced URLs:\n${listLines(urls)}`,
    tools.length > 0 && `Tools used:\n${listLines(tools.map(([name, count]) => `${name}=${count}`))}`,
    `Outcome:\n${shortenBlock(output, 1_200) || '[no output captured]'}`,
  ]
  const tags = [openQuestions.length > 0 && 'open-question', requestedBy === 'user' && 'user-context']
  const wrote = enterRun(
    LEDGER,
    run,
    parts,
    tags.filter((tag) => tag !== false),
  )
  return { wrote, ...(!wrote && { reason: 'agent_closed' }), urls, artifacts, openQuestions }
}

/** For the agent's prompt; empty when there is nothing to say. Without a ledger, its files tell of earlier runs. */
export function buildContinuityMemorySection(agentDir: string, task: string): string {
  const allRuns = readRuns(agentDir, LEDGER)
  const runs = allRuns.slice(0, RUNS_SHOWN)
  // Runs stand newest first, so the slice keeps what came after the latest forgetting and leaves
  // out that run itself. At index 0 no message is told.
  const forgetting = allRuns.findIndex(hasForgotten)
  const told = forgetting < 0 ? allRuns : allRuns.slice(0, forgetting)
  // Messages come from the whole ledger, not from the ten shown runs, or frequent scheduled work
  // would soon hide what the user said.
  const messages = told.filter(isFromUser).slice(0, MESSAGES_SHOWN).map(quoteMessage)
  const { questions, artifacts, urls, said } = runs.length > 0 ? readEntries(runs.join('\n\n')) : readFiles(agentDir)
  if (runs.length + questions.length + artifacts.length + urls.length + said.length === 0) return ''
  const currentTask = shorten(cleanLine(opening(task)), 280)
  // Reads the lists afresh at each call, so entries that makeRoom takes away are missing from the
  // next text. It must not be replaced by a text built once.
  const buildSection = (shownRuns: string[]) =>
    joinParts([
      INTRODUCTION,
      currentTask && `Current task: ${currentTask}`,
      messages.length > 0 && `### Latest Messages From The User\n${listLines(messages)}`,
      questions.length > 0 && `### Open Questions From Recent Runs\n${listLines(questions)}`,
      artifacts.length > 0 && `### Recent Files / Artifacts\n${listLines(artifacts)}`,
      urls.length > 0 && `### Referenced URLs\n${listLines(urls)}`,
      shownRuns.length > 0 ? `### Recent Continuity Runs\n${shownRuns.join('\n\n')}` : describeFiles(said),
    ])
  // A run names its own addresses and files. How the latest one ended must not make room for those of others.
  const makeRoom = () => (said.length > MIN_ENTRIES_SHOWN ? said.shift() : (urls.pop() ?? artifacts.pop()))
  // Measured with the latest run alone, so that older runs cost no addresses. The oldest
  // transcript entries go first, down to five, then addresses from the end, then files; once
  // nothing is left, makeRoom gives undefined and the loop ends even if the text is still too
  // long.
  while (buildSection(runs.slice(0, 1)).length > MAX_SECTION_LENGTH && makeRoom()) {}
  // Now with the older runs too. They stand last, so the cut at the end falls on them.
  return shortenBlock(buildSection(runs), MAX_SECTION_LENGTH)
}

/**
 * Stops at the first of the listed labels, not at a blank line, so a task of several paragraphs is
 * caught whole. The lookahead leaves that label in place. The g flag is needed twice: matchAll
 * throws without it, and replace would remove just the first task.
 */
const TASK =
  /\n\nTask \/ trigger:\n([\s\S]*?)(?=\n\n(?:Open questions asked|Files \/ artifacts|Referenced URLs|Tools used|Outcome):\n)/g

/** The day, and how the message begins. */
function quoteMessage(run: string): string {
  // The first digits of a block are those of its heading: from "### 2001-09-09T01:46:40.000Z" the
  // match stops at the T and gives 2001-09-09.
  const [day] = /\d[\d-]+/.exec(run) ?? []
  const [task] = run.matchAll(TASK)
  return `${day}: ${shorten(cleanLine(task?.[1] ?? ''), SHOWN_OF_MESSAGE)}`
}

const INTRODUCTION = joinParts([
  '## Agent Continuity Memory',
  'This is persistent per-agent memory written by Tarvio after runs. Use it to maintain continuity across refreshed sessions.',
  '- Before asking "what company?", "what project?", "what target?", or similar, check the latest explicit user/task clarification below.',
  '- If the user clarified the company, client, project, target, preference, or next step in a prior run, keep using that fact until the user changes it.',
  '- If a prior run asked for clarification and no later user answer appears, do not invent a random target. Ask once or wait for the missing answer.',
  '- Carry forward unfinished work, previous outcomes, reviewer/user feedback, and created files.',
])

type Known = { questions: string[]; artifacts: string[]; urls: string[]; said: TranscriptEntry[] }

function readEntries(text: string): Known {
  const asked = text
    .replace(TASK, '') // what the user asked has been answered
    .replace(/^- /gm, '') // a run lists its questions, and its outcome asks them again
  // Files and addresses are taken from the full text, tasks included; the shortened one serves the
  // questions alone.
  return {
    questions: firstDistinct(findOpenQuestions(asked), MAX_QUESTIONS),
    artifacts: firstDistinct(findArtifactPaths([text]), ARTIFACTS_SHOWN),
    urls: firstDistinct(findUrls([text]), URLS_SHOWN),
    said: [],
  }
}

function readFiles(agentDir: string): Known {
  const { entries } = readTranscriptEnd(agentDir, 260_000)
  // Tool entries are dropped before the slice, or a long series of tool results could push out
  // what was said. The oldest stays in front, where makeRoom removes it first.
  const said = entries.filter(({ role }) => role !== 'tool').slice(-ENTRIES_SHOWN)
  const contents = said.map(({ content }) => content)
  const files = listWorkspaceFiles(agentDir)
  // What was said comes before what the files hold, and no file is asked for until those contents
  // are used up. Sixteen files are read at most, though 24 may be listed.
  const texts = (function* () {
    yield* contents
    yield* readTextFiles(files.slice(0, 16))
  })()
  return {
    questions: firstDistinct(findOpenQuestions(contents.join('\n')), MAX_QUESTIONS),
    artifacts: files.slice(0, ARTIFACTS_SHOWN),
    urls: firstDistinct(findUrls(texts), URLS_SHOWN),
    said,
  }
}

function describeFiles(said: TranscriptEntry[]): string {
  const lines = said.map(({ time, role, source, requestedBy, content }) => {
    // Both have to be strings: an empty one adds nothing, while undefined would appear as a word
    // in the line.
    const origin = `${source && ` source=${source}`}${requestedBy && ` requestedBy=${requestedBy}`}`
    return `- [${time}] ${role}${origin}: ${shorten(cleanLine(content), 520)}`
  })
  return `### Recent Transcript / Workspace Context
No structured continuity ledger exists yet. These signals were backfilled from transcript and workspace files.

${lines.join('\n')}`
}
