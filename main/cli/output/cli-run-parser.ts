/** Turns all that a coding CLI prints in one run into the outcome of the run, while it is being printed or afterwards. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { ClaudeTranslator, errorTexts, turnCostUsd } from './claude-translator.ts'
import { type CliLine, type CliTranslator, firstNumber, firstText, recordOf } from './cli-line.ts'
import { type CliTokenUsage, combineUsage, hasTokens } from './cli-token-usage.ts'
import { CodexTranslator } from './codex-translator.ts'
import { GeminiTranslator } from './gemini-translator.ts'
import { answerFrom } from './plan-and-answer.ts'

/**
 * The three programs fill this differently: Claude has no `narration`, and neither Claude nor
 * Codex tells it apart from the answer, while Codex has no cost.
 */
export type CliParseResult = {
  /** By which the program goes on with the conversation. */
  sessionId: string | null
  /** Empty when the program did not tell. */
  model: string
  /** In US dollars; null when the program did not tell. */
  costUsd: number | null
  /**
   * Also null when all counts are zero.
   */
  usage: CliTokenUsage | null
  /** All that the model said. */
  summary: string
  finalAnswer: string
  /** What it said on the way to the answer. */
  narration: string
  /**
   * Null when Claude printed no result line, or when the others said nothing. A Claude run that
   * failed without a text has '' here.
   */
  result: string | null
  /**
   * Codex gives the first error that still stands, Gemini the last one, and Claude leaves it null
   * and fills only `errors`.
   */
  errorMessage: string | null
  errors: string[]
  events: NormalizedEvent[]
  hasCalledTool: boolean
}

/**
 * Call `add` for each line in the order of printing, then `finish` once. The translator keeps the
 * state of the run and the subclass reads its outcome from there, so neither can serve a second
 * run.
 */
export abstract class CliRunParser<Translator extends CliTranslator = CliTranslator> {
  protected readonly translator: Translator
  readonly #events: NormalizedEvent[] = []
  readonly #texts: string[] = []

  constructor(translator: Translator) {
    this.translator = translator
  }

  add(line: string): void {
    this.#keep(this.translator.translate(line))
  }

  finish(): CliParseResult {
    // Must come before the outcome is read: only now does Gemini close its last block, and Codex
    // report an error that no completed turn has overcome.
    this.#keep(this.translator.end())
    const { sessionId, model, hasCalledTool } = this.translator
    return { ...this.outcome(), sessionId, model, hasCalledTool, events: this.#events }
  }

  /**
   * Called after the translator has ended, so its state is complete.
   */
  protected abstract outcome(): Omit<CliParseResult, 'sessionId' | 'model' | 'hasCalledTool' | 'events'>

  /**
   * Decides which events count as something said; '' leaves an event out of the text but not out
   * of `events`.
   */
  protected answerTextIn(event: NormalizedEvent): string {
    return event.type === 'text_chunk' ? event.text : ''
  }

  protected get saidText(): string {
    return this.#texts.join('\n\n').trim()
  }

  #keep(events: NormalizedEvent[]) {
    for (const event of events) {
      this.#events.push(event)
      const text = this.answerTextIn(event)
      if (!text) continue
      // The flag describes the line translated last, so events have to be kept before the next
      // line is translated. 'Hel' and then 'lo' become one text 'Hello'; without the flag they
      // would stand a blank line apart.
      if (this.translator.continuesText) this.#texts.push((this.#texts.pop() ?? '') + text)
      else this.#texts.push(text)
    }
  }
}

export class ClaudeRunParser extends CliRunParser<ClaudeTranslator> {
  constructor() {
    super(new ClaudeTranslator())
  }

  protected outcome() {
    const said = this.saidText
    const { results } = this.translator
    // One process may answer several turns, each with a result line. The last one decides whether
    // the run has failed.
    const line = results.at(-1)
    const unknown = { costUsd: null, usage: null, narration: '', errorMessage: null }
    // Without a result line the program was stopped midway, and what it had said until then is all
    // there is.
    if (!line) return { ...unknown, summary: said, finalAnswer: said, result: null, errors: [] }
    const hasFailed = line.is_error === true
    const usage = results.map(usageOf).reduce((sum, ofTurn) => combineUsage(sum, ofTurn, (one, other) => one + other))
    // After a failure only the last result counts, so the answers of earlier turns are not taken
    // for its outcome.
    const answers = (hasFailed ? [line] : results).map(({ result }) => firstText(result).trim())
    const answer = answers.filter(Boolean).join('\n\n')
    // What was said before a run was cut off does not tell why it was.
    const text = answer || (hasFailed ? '' : said)
    // A failed run without a result text has an empty `summary`, yet `finalAnswer` still falls
    // back to what was said.
    return {
      ...unknown,
      costUsd: costOf(results),
      usage: hasTokens(usage) ? usage : null,
      summary: text,
      finalAnswer: answer || said,
      result: text,
      errors: errorTexts(line),
    }
  }
}

/** Older versions tell only what the whole session has cost by then. */
function costOf(turns: CliLine[]): number | null {
  // Two turns with 0.02 and 0.05 cost 0.07 when each tells its own share. Otherwise 0.05 already
  // holds the first turn, and adding would count it twice. The list must not be empty.
  const costs = turns.map(turnCostUsd)
  const isOfTurn = turns.every((turn) => turn.model_usage_since_last_result)
  return isOfTurn && costs.every((cost) => cost !== null) ? costs.reduce((sum, cost) => sum + cost, 0) : costs.at(-1)!
}

function usageOf({ usage }: CliLine): CliTokenUsage {
  const { input_tokens, output_tokens, cache_read_input_tokens } = recordOf(usage)
  return {
    inputTokens: firstNumber(input_tokens),
    outputTokens: firstNumber(output_tokens),
    cachedInputTokens: firstNumber(cache_read_input_tokens),
  }
}

export class CodexRunParser extends CliRunParser<CodexTranslator> {
  /**
   * Codex counts the whole thread: with 800 input tokens used before and 1000 told now, this run
   * has used 200.
   */
  constructor(usedBefore?: CliTokenUsage) {
    super(new CodexTranslator({ usedBefore }))
  }

  /** What the thread has used with this run. */
  get threadUsage(): CliTokenUsage | null {
    return this.translator.threadUsage
  }

  /** Older versions say the answer only in their result. */
  protected override answerTextIn(event: NormalizedEvent): string {
    // A completed turn also ends in this event, but with an empty result, so it adds no text.
    return event.type === 'task_complete' ? event.result : super.answerTextIn(event)
  }

  protected outcome() {
    const { usage, errors } = this.translator
    const said = this.saidText
    return {
      costUsd: null,
      usage: hasTokens(usage) ? usage : null,
      summary: said,
      finalAnswer: said,
      narration: '',
      result: said || null,
      errorMessage: errors[0] ?? null,
      errors,
    }
  }
}

export class GeminiRunParser extends CliRunParser<GeminiTranslator> {
  constructor() {
    super(new GeminiTranslator())
  }

  protected outcome() {
    // Taken from the blocks and not from the joined texts, because the calls of tools between them
    // help to tell narration from answer.
    const { blocks, usage, costUsd, errors, hasCalledTool } = this.translator
    const summary = blocks.join('\n\n').trim()
    return {
      ...answerFrom(blocks, hasCalledTool),
      costUsd,
      usage: hasTokens(usage) ? usage : null,
      summary,
      result: summary || null,
      errorMessage: errors.at(-1) ?? null,
      errors,
    }
  }
}

export const parseClaudeStreamJson = (stdout: string) => parseRun(new ClaudeRunParser(), stdout)
export const parseCodexJsonl = (stdout: string) => parseRun(new CodexRunParser(), stdout)
export const parseGeminiJsonl = (stdout: string) => parseRun(new GeminiRunParser(), stdout)

function parseRun(parser: CliRunParser, stdout: string): CliParseResult {
  // The empty piece after a last line break is no JSON and gives no events.
  for (const line of stdout.split('\n')) parser.add(line)
  return parser.finish()
}
