/** Tells the announcements in an agent's reply from what it has to say. */
const MAX_NARRATION_LENGTH = 320
const MARKED_UP = /^(?:\||```|#|- |\* )/
const SIDEPANEL_NARRATION_PREFIX =
  /^(?:I will|I'll|I'm going to|I can|I have|I've|I am|Let me|Let's|Now I|Now let me|Now[,. ]|Okay|OK |Alright|Searching for|Looking for|Navigating to|Opening|Clicking|Typing|Pressing|Finding|Scrolling|Reading |Taking|Got |Results? (?:are|is|loaded)|Need to|Going to|Trying|Attempting|First,|Checking|Verifying|Starting|Continuing)/i
const SIDEPANEL_NARRATION_SIGNALS =
  /\b(?:I'll|I will|I'm|I've|let me|let's|clicking|typing|navigating|opening|scrolling|searching|pressing|filling|accepting|trying|attempting|checking|verify|verifying|loaded)\b/i

/** Fewer don't stand in the way. */
const MIN_FOLDED = 3

/** A block of code is one, whatever empty lines it holds. */
function splitSidePanelParagraphs(text: string): string[] {
  const paragraphs: string[] = []
  let isInCode = false
  for (const part of text.split(/\n{2,}/)) {
    paragraphs.push(isInCode ? `${paragraphs.pop()}\n\n${part}` : part.trim())
    const fences = part.match(/^ *```/gm)?.length ?? 0
    if (fences % 2 === 1) isInCode = !isInCode
  }
  return paragraphs.filter(Boolean)
}

export function isSidePanelNarration(paragraph: string): boolean {
  const text = paragraph.trim()
  if (!text || text.length > MAX_NARRATION_LENGTH || MARKED_UP.test(text)) return false
  return SIDEPANEL_NARRATION_PREFIX.test(text) || SIDEPANEL_NARRATION_SIGNALS.test(text)
}

/** Null for a reply that is to stand as it is. */
export function splitNarration(reply: string): { narration: string[]; rest: string[] } | null {
  const paragraphs = splitSidePanelParagraphs(reply)
  const narration = paragraphs.filter(isSidePanelNarration)
  const rest = paragraphs.filter((paragraph) => !isSidePanelNarration(paragraph))
  return narration.length >= MIN_FOLDED && rest.length > 0 ? { narration, rest } : null
}
