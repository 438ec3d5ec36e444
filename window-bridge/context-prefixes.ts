/**
 * A prompt is kept as the model got it, with the context that the pages and the coding CLIs put in front of what the user
 * typed. These functions give the user's own words back.
 */

/** For texts that the main process reads: titles, summaries and searches. */
export function stripStoredContextPrefixes(text: string): string {
  return stripPrefixes(text, /\s*\n\s*/y)
}

/**
 * For what the app remembers of the user. A page or a document that went with the prompt may say "I am" too, so its text is left
 * out.
 */
export function wordsOfUser(prompt: string): string {
  const said = prompt.replace(TEXTS_OF_OTHERS, '').replace(ATTACHMENT, '$1').replace(SENT_FILE, '[Attached $1]')
  return stripStoredContextPrefixes(said).trim()
}

/** There the words are not always those of the app's own user. */
export function isFromGroup(prompt: string): boolean {
  return /^<external_channel_context>\n.*\nSurface: group chat\.\n/.test(prompt)
}

/** Also the title of a window, since most are those of web pages, and where its picture lies. */
export const TEXTS_OF_OTHERS =
  /<(attached_tab|window_content|file_content|may_refer_to|forwarded_message)\b[\s\S]*?<\/\1>|^\[(?:Connected window|Screenshot saved at): .*\]$/gm

/** The name of a file tells what was spoken of. Where it lies, and how a model is to read it, does not. */
const ATTACHMENT =
  /^(\[Attached (?:file|folder|image): .*\])(?:\n(?:Path: |File path: |@|Copied from: |Use your ).*)+/gm
/** The same for what came from a phone. That the line ends so is looked at once, not behind each "at:". */
const SENT_FILE = /^\[The user attached a (?=.*\]$)(.+?) at: .*\]$/gm

/** For texts that a page shows: the user's own first line keeps its indentation. */
export function stripContextPrefixes(text: string): string {
  return stripPrefixes(text, /\s*\n/y)
}

/** What a prompt retells of a conversation that its reader has not seen; empty for most prompts. */
export function retoldConversation(text: string): string {
  const context = text.slice(0, text.length - stripStoredContextPrefixes(text).length)
  const end = context.lastIndexOf(CURRENT_MESSAGE)
  return end < 0 ? '' : context.slice(0, end + CURRENT_MESSAGE.length)
}

const SERVICES = '[Connected services in Tarvio]'
const CURRENT_MESSAGE = '[Current message:]\n'
const RECOVERED = '[Recovered prior conversation'
/** In their order. The last one tells from which phone or team chat a message has come. */
const CONTEXT_BLOCKS = ['tarvio-context', 'window_context', 'external_channel_context']

function stripPrefixes(text: string, gap: RegExp): string {
  let rest = text.startsWith(SERVICES) ? afterFirst(text, '\n\n') : text
  do rest = afterFirst(rest, CURRENT_MESSAGE)
  while (rest.startsWith(RECOVERED) && rest.includes(CURRENT_MESSAGE)) // a reopened chat carries two
  return CONTEXT_BLOCKS.reduce((text, tag) => stripBlock(text, tag, gap), rest)
}

function afterFirst(text: string, mark: string): string {
  const at = text.indexOf(mark)
  return at < 0 ? text : text.slice(at + mark.length)
}

/** Only when a line break follows the block. */
function stripBlock(text: string, tag: string, gap: RegExp): string {
  const closing = `</${tag}>`
  const end = text.startsWith(`<${tag}>`) ? text.indexOf(closing) : -1
  if (end < 0) return text
  gap.lastIndex = end + closing.length
  return gap.test(text) ? text.slice(gap.lastIndex) : text
}
