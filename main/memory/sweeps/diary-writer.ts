/** Tells in a few sentences, once a day at most, which themes have proved useful and which are gone. */
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { toLocalDay } from '../../local-day.ts'
import { parseJson } from '../../parse-json.ts'
import type { MemoryService } from '../memory-service.ts'
import { PROMOTED_THEME_TAG } from '../memory-tags.ts'
import { listStaged } from './dream-promoter.ts'
import type { DistillModelClient } from './model-client.ts'
import { readSweepSetting } from './sweep-settings.ts'
import { readTheme } from './theme-text.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 3_600_000
const MAX_TITLE_LENGTH = 200
const MAX_SNIPPET_LENGTH = 100
const MIN_SNIPPET_LENGTH = 50

type Dream = {
  model: DistillModelClient
  environment: NodeJS.ProcessEnv
  /** When the cycle began. */
  now: number
  path: string
  /**
   * Only read here: one JSON object per line with the decisions about themes. The diary at `path`
   * is both read and appended to.
   */
  auditPath: string
}

export type DiaryResult =
  | { written: true; path: string }
  | { written: false; path: string; reason: 'rate-limited' | 'no-changes' | 'llm-failed' | 'empty-output' }

type News = { promoted: { title: string; snippet: string }[]; expired: string[] }

/**
 * The checks go from cheap to costly: the last heading, then the news, and only then the model.
 * Whatever ends without an entry leaves the diary as it was, so the same news is still there for
 * the next attempt. A service found closed between steps throws instead of answering with a
 * reason.
 */
export async function writeDreamDiary(memories: MemoryService, dream: Dream): Promise<DiaryResult> {
  const { model, environment, now, path, auditPath } = dream
  const notWritten = (reason: (DiaryResult & { written: false })['reason']) => ({
    written: false as const,
    path,
    reason,
  })
  const lastEntryAt = findLastEntry(existsSync(path) ? readFileSync(path, 'utf8') : '', now)
  const rateLimitMs = readSweepSetting(environment, 'TARVIO_DREAM_DIARY_RATE_LIMIT_HOURS') * HOUR_MS
  // With a limit of 24 hours and an entry 20 hours ago, 72,000,000 is below 86,400,000 and nothing
  // is written. 0 means no entry yet, and then no limit holds.
  if (lastEntryAt > 0 && now - lastEntryAt < rateLimitMs) return notWritten('rate-limited')

  const news = await findNews(memories, auditPath, lastEntryAt)
  memories.closing.throwIfAborted()
  // Returns before the model is asked, so a quiet day costs nothing.
  if (news.promoted.length + news.expired.length === 0) return notWritten('no-changes')

  let reply: string
  try {
    reply = await model.complete(writePrompt(news), memories.closing)
  } catch (error) {
    console.warn(`[diary-writer] LLM call failed: ${errorMessage(error)}`)
    return notWritten('llm-failed')
  }
  // The answer may take long. A service closed meanwhile must not be asked for its staged themes
  // below.
  memories.closing.throwIfAborted()
  const prose = cleanProse(reply)
  if (!prose) return notWritten('empty-output')
  mkdirSync(dirname(path), { recursive: true })
  // The heading gets the beginning of the cycle, not the moment of writing, and `findNews` counts
  // on that. The number of staged themes is taken only now.
  appendFileSync(path, writeEntry(now, prose, news, listStaged(memories).length))
  return { written: true, path }
}

// ---- what there is to tell

/** 0 when there is none. A heading that lies ahead, from a wrong clock, would silence the diary until then. */
function findLastEntry(diary: string, now: number): number {
  const headings = diary.matchAll(/^## (\d{4}-\d\d-\d\d) (\d\d:\d\d)\s*?$/gm)
  // Without a zone the text is read as local time, which is how `localMinute` wrote it. An
  // impossible date gives NaN, which fails both comparisons below and is passed over.
  const times = Array.from(headings, ([, date, time]) => new Date(`${date}T${time}`).getTime())
  // The latest time counts, not the last heading in the file.
  return times.reduce((latest, time) => (time > latest && time <= now ? time : latest), 0)
}

/**
 * Promotions come from the stored memories and expiries from the audit. Before the first entry
 * `told` is 0, so all expiries in the audit count as news.
 */
async function findNews(memories: MemoryService, auditPath: string, lastEntryAt: number): Promise<News> {
  // The heading names the minute in which a cycle began, and that cycle's own decisions come a little later.
  const told = lastEntryAt > 0 ? lastEntryAt + MINUTE_MS : 0
  const toldPromotions = new Set<string>()
  const expired = new Map<string, string>()
  for await (const { ts, key, decision, title } of readAudit(auditPath)) {
    if (decision === 'promoted' && ts < told) toldPromotions.add(key)
    // The first expiry of a key since the last entry counts, and later ones add nothing. A theme
    // without a title goes by its key.
    if (decision === 'expired' && ts >= told && !expired.has(key)) expired.set(key, foldTitle(title || key))
  }
  // Both conditions are needed. After an entry headed 08:00, a theme promoted at 08:00:20 has a
  // later `updatedAt`, but its audit line lies before 08:01, so it counts as told. The same holds
  // for a theme promoted long ago and changed since.
  const promoted = memories
    .listByTag('user', 'user', PROMOTED_THEME_TAG)
    .filter(({ key, updatedAt }) => updatedAt > lastEntryAt && !toldPromotions.has(key))
    .map(({ value }) => readTheme(value))
    .map(({ title, body }) => ({
      title: foldTitle(title),
      snippet: shorten(body.split(/\n\n|\n(?=Related:|Sources:)/)[0]!.trim()),
    }))
  // A theme without a title is dropped here, so on its own it causes no entry.
  return { promoted: promoted.filter(({ title }) => title), expired: [...expired.values()] }
}

/** It grows with every cycle, so it is never read as a whole. */
async function* readAudit(path: string) {
  // No audit yet means no decisions, which is no failure.
  if (!existsSync(path)) return
  const file = await open(path)
  for await (const line of file.readLines()) {
    if (!line.trim()) continue
    const record = parseJson(line)
    // A line that is no JSON object is reported by its beginning and skipped. An object without a
    // numeric `ts` or a text `key` is skipped silently.
    if (!isRecord(record)) console.warn(`[diary-writer] skipping malformed audit line: ${line.slice(0, 80)}`)
    else if (isNumber(record.ts) && isText(record.key)) {
      yield {
        ts: record.ts,
        key: record.key,
        decision: record.decision,
        title: isText(record.title) ? record.title : '',
      }
    }
  }
}

/**
 * Line breaks become spaces, because each title has to fit on one line of the prompt and of the
 * entry.
 */
function foldTitle(title: string): string {
  return cutText(title.replace(/\s+/g, ' ').trim(), MAX_TITLE_LENGTH)
}

/**
 * Cuts at a word's end if that leaves enough: with the last space at 93 the text ends there, with
 * the last one at 40 it is cut within the word, so that one long word does not cost most of the
 * snippet.
 */
function shorten(text: string): string {
  if (text.length <= MAX_SNIPPET_LENGTH) return text
  const beginning = cutText(text, MAX_SNIPPET_LENGTH)
  const lastSpace = beginning.lastIndexOf(' ')
  return `${(lastSpace > MIN_SNIPPET_LENGTH ? beginning.slice(0, lastSpace) : beginning).trimEnd()}…`
}

// ---- the entry

function writePrompt({ promoted, expired }: News): string {
  // An empty list becomes '(none)', so that the model does not find a heading with nothing under
  // it.
  const list = (lines: string[]) => lines.map((line) => `- ${line}`).join('\n') || '(none)'
  return `Write a short diary entry of 100 to 200 words of gentle, readable prose that summarises what an AI agent learned across recent conversations.

Themes newly promoted to durable memory:
${list(promoted.map(({ title, snippet }) => (snippet ? `${title}: ${snippet}` : title)))}

Themes that expired without proving useful:
${list(expired)}

Rules:
- Write in the third person. Call the system "Tarvio" or "the agent".
- No bullet points or lists, and no first person.
- Keep a quiet, observational tone, like a journal entry by someone who reviews their week. Neither apologise for the system nor hype it.
- Where a theme has a generic name, describe what it covers instead of only naming it.
- Prose only, without headers, markdown or quotes.`
}

/**
 * Quotes may lie around a code fence or within it, so they are stripped before and after the fence
 * goes. A fenced "The agent learned." ends as the bare sentence. Then a heading at the very start
 * is dropped and wider gaps shrink to one blank line. A reply of nothing but quotes becomes empty,
 * which the caller reports as 'empty-output'.
 */
function cleanProse(reply: string): string {
  const unquoted = stripQuotes(reply)
    .replace(/^```\w*\s*/, '')
    .replace(/```$/, '')
  return stripQuotes(unquoted)
    .replace(/^#{1,6} .*\n*/, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function stripQuotes(text: string): string {
  // The pattern takes a whole run of these at either end. Its lookbehind lets a match at the end
  // begin only at the first quote of a run, so a long run within the text is not tried again from
  // each of its quotes.
  const quotes = `"'“”„‘’`
  return text
    .trim()
    .replace(new RegExp(`^[${quotes}]+|(?<![${quotes}])[${quotes}]+$`, 'g'), '')
    .trim()
}

/**
 * The heading must keep the form that `findLastEntry` looks for, or the next cycle would find no
 * entry and neither wait nor know what was told.
 */
function writeEntry(now: number, prose: string, { promoted, expired }: News, stagedCount: number): string {
  const titles = (list: string[]) => list.join(', ') || '*none*'
  // The text begins with a line break, which sets the entry off from the one before.
  return `
## ${localMinute(now)}

${prose}

**What's new:** ${titles(promoted.map(({ title }) => title))}
**What's gone:** ${titles(expired)}
**Still dreaming on:** ${stagedCount} ${stagedCount === 1 ? 'theme' : 'themes'}

---
`
}

/** YYYY-MM-DD HH:MM */
function localMinute(time: number): string {
  const date = new Date(time)
  // Pads to two digits, so 7:05 becomes 07:05. The pattern for headings accepts nothing shorter.
  const two = (number: number) => `${number}`.padStart(2, '0')
  return `${toLocalDay(date)} ${two(date.getHours())}:${two(date.getMinutes())}`
}
