/** Which cloud model answers a request to the routed model Y4, judged by the words of the user's message. */
const FILE_EXTENSIONS = /\.(ts|js|py|tsx|jsx|css|html|json|md|yaml|yml|sh|bash)\b/
/**
 * Whole words in any case, so ordinary prose such as "Let me know" counts as code too.
 */
const CODE_KEYWORDS =
  /\b(function|const|let|var|import|export|class|interface|type|return|async|await|npm|pip|git|docker|kubectl)\b/i
const ACTION_KEYWORDS = /\b(build|implement|fix|debug|refactor|deploy|commit|test|compile|lint|migrate|install)\b/i
const REASONING_KEYWORDS =
  /\b(plan|analy[sz]e|compare|research|strategize|evaluate|assess|review|critique|architecture)\b/i
const REASONING_PHRASES = /think through|break down|pros and cons|trade-?offs|design decision/i
const LONG_QUESTION_LENGTH = 500

/**
 * The order decides when signals overlap: images first, then code, then reasoning. "Plan the
 * refactor" therefore goes to the coder.
 */
export function resolveY4Model(message: string, hasImages = false): string {
  if (hasImages) return 'gemma4:31b-cloud'
  if (hasCodeSignals(message)) return 'qwen3-coder-next:cloud'
  if (hasReasoningSignals(message)) return 'minimax-m2.7:cloud'
  return 'gemma4:31b-cloud'
}

export function hasCodeSignals(text: string): boolean {
  return text.includes('```') || FILE_EXTENSIONS.test(text) || CODE_KEYWORDS.test(text) || ACTION_KEYWORDS.test(text)
}

export function hasReasoningSignals(text: string): boolean {
  if (REASONING_KEYWORDS.test(text) || REASONING_PHRASES.test(text)) return true
  // Splitting gives one piece more than there are marks: "Why? And how?" makes three pieces, so 2.
  const questionMarks = text.split('?').length - 1
  // Two questions suffice at any length; a single one needs at least 501 characters.
  return questionMarks >= 2 || (questionMarks === 1 && text.length > LONG_QUESTION_LENGTH)
}
