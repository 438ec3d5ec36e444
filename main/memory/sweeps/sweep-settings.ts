/** What the user can set about the sweeps, by environment variables. */

/** Undefined when the text says nothing of use. */
type Read = (text: string) => number | undefined

/**
 * Blank text converts to 0 and is refused with it. Infinity is above zero, so it needs the second
 * check.
 */
const aboveZero: Read = (text) => (Number(text) > 0 && Number.isFinite(Number(text)) ? Number(text) : undefined)
/**
 * The trim keeps a blank text from counting as 0: " " gives the usual value, "0" gives 0.
 */
const zeroOrMore: Read = (text) => (text.trim() && Number(text) === 0 ? 0 : aboveZero(text))
/**
 * Parsing stops at the first character that does not fit: "4.7" gives 4. NaN fails the comparison,
 * as "-1" does.
 */
const leadingInteger: Read = (text) => (Number.parseInt(text, 10) >= 0 ? Number.parseInt(text, 10) : undefined)
/**
 * Negative numbers pass, and a trailing rest is dropped: "0.6x" gives 0.6.
 */
const leadingNumber: Read = (text) => (Number.isFinite(Number.parseFloat(text)) ? Number.parseFloat(text) : undefined)
/** Nothing is 0, and what is no number stops whatever is compared with it. */
const asItIs: Read = Number
/**
 * Only the empty text falls back. " " still gives 0, and "abc" gives NaN.
 */
const unlessEmpty: Read = (text) => (text ? Number(text) : undefined)

/**
 * `satisfies` checks the entries but keeps their exact names, which the `name` parameter below is
 * typed by.
 */
const SETTINGS = {
  TARVIO_DREAM_INTERVAL_HOURS: { usual: 24, read: aboveZero },
  TARVIO_DREAM_MIN_GAP_HOURS: { usual: 24, read: aboveZero },
  TARVIO_REM_MIN_CLUSTER_SIZE: { usual: 3, read: leadingInteger },
  TARVIO_REM_MIN_DISTINCT_CONVERSATIONS: { usual: 2, read: leadingInteger },
  TARVIO_REM_MIN_SHARED_WIKILINKS: { usual: 2, read: leadingInteger },
  TARVIO_REM_MIN_COSINE: { usual: 0.75, read: leadingNumber },
  TARVIO_REM_MAX_CLUSTERS_PER_RUN: { usual: 20, read: leadingInteger },
  TARVIO_DREAM_PROMOTE_THRESHOLD: { usual: 0.8, read: asItIs },
  TARVIO_DREAM_MIN_RECALL: { usual: 3, read: asItIs },
  TARVIO_DREAM_MIN_UNIQUE_QUERIES: { usual: 3, read: asItIs },
  TARVIO_DREAM_MAX_STAGED_AGE_DAYS: { usual: 30, read: asItIs },
  TARVIO_DREAM_DIARY_RATE_LIMIT_HOURS: { usual: 24, read: unlessEmpty },
  TARVIO_DECAY_AGE_DAYS: { usual: 90, read: aboveZero },
  TARVIO_DECAY_MAX_RECALL: { usual: 1, read: zeroOrMore },
  TARVIO_DECAY_MIN_CORPUS_SIZE: { usual: 100, read: aboveZero },
  TARVIO_DECAY_MAX_PER_RUN: { usual: 100, read: aboveZero },
} satisfies Record<string, { usual: number; read: Read }>

export function readSweepSetting(environment: NodeJS.ProcessEnv, name: keyof typeof SETTINGS): number {
  const { usual, read } = SETTINGS[name]
  const text = environment[name]
  // `??` lets a 0 or NaN from the reader stand, where `||` would replace both with the usual
  // value.
  return (text === undefined ? undefined : read(text)) ?? usual
}
