/** Says in a sentence what a coding CLI told in log lines, and what the user can do about it. */
import { stripVTControlCharacters } from 'node:util'
import { cutText } from '../cut-text.ts'
import { SPENT_PLAN } from '../providers/failure-texts.ts'
import { firstText, readCliLine, recordOf } from './output/cli-line.ts'

type HumanizedCliError = {
  message: string
  /** False when the message only quotes what the program said. */
  recognized: boolean
}

type Causes = {
  cli: string
  /** Of the connected app whose address stands in the text. */
  service: string | undefined
}

/**
 * The first rule that fits decides. An empty message means that the program's own output tells more. A number such as 429 may also
 * be a piece of a request's id.
 */
const RULES: { matches: (text: string) => boolean; message: (causes: Causes) => string }[] = [
  { matches: (text) => text === '', message: ({ cli }) => `${cli} finished without producing a reply.` },
  {
    matches: (text) =>
      /AuthRequired|invalid[_ ]token|Missing or invalid access token|Bearer realm=/i.test(text) ||
      (/rmcp::transport/i.test(text) && /unauthorized|401|invalid/i.test(text)),
    message: ({ cli, service }) =>
      `${cli} couldn't reach ${service ? `your ${service} connection` : 'one of your MCP connectors'} — the access token is missing or expired. Reconnect it in the list of connectors below the chat and try again.`,
  },
  {
    matches: (text) => /rmcp::transport|worker quit with fatal|Transport channel closed/i.test(text),
    message: ({ cli, service }) =>
      `${cli} lost its connection to ${service ? `the ${service} MCP server` : 'an MCP server'}. The connector dropped — restart it from the list of connectors below the chat.`,
  },
  {
    matches: (text) =>
      /failed to record rollout/i.test(
        text
          .split(/codex_core::session/i)
          .slice(1)
          .join(),
      ),
    message: () => '',
  },
  {
    matches: (text) => /ECONNREFUSED|ENOTFOUND|ECONNRESET|ETIMEDOUT|getaddrinfo/i.test(text),
    message: ({ cli }) => `${cli} couldn't reach the network — check your internet connection and try again.`,
  },
  {
    matches: (text) => /rate[ _]?limit|(?<![\da-f])429(?![\da-f])|quota exceeded|too many requests/i.test(text),
    message: ({ cli }) =>
      `${cli} hit a rate limit on its provider. Wait a minute and try again, or switch this agent to a different model.`,
  },
  {
    matches: (text) => /\boverloaded(?:_error)?\b|\bAPI Error: 5\d\d\b/i.test(text),
    message: ({ cli }) =>
      `${cli}'s service is down or overloaded. Try again in a moment, or switch this agent to a different model.`,
  },
  {
    matches: isContextTooLargeError,
    message: ({ cli }) =>
      `${cli}'s conversation context is too large for this run. Start a fresh session or trim this agent's saved context, then try again.`,
  },
  {
    matches: (text) =>
      /(?<![\da-f])40[13](?![\da-f])|unauthor|authorization is required|forbidden|not logged in|please (?:run )?\/?login/i.test(
        text,
      ),
    message: ({ cli }) => `${cli} isn't authenticated. Open a terminal and re-run the CLI's login command, then retry.`,
  },
]

const UNKNOWN_SESSION = [
  /no conversation found with session id|no rollout found/i,
  /unknown\s+(?:session|thread)/i,
  /\b(?:session|thread|conversation|resume|checkpoint)\b.{0,500}\bnot\s+found/i,
  /missing\s+rollout\s+path/i,
  /cannot\s+resume|failed\s+to\s+resume|error\s+resuming\s+session|invalid\s+session\s+identifier/i,
]

const MAX_QUOTE_LENGTH = 240

export function humanizeCliError(raw: string, cli = 'Codex'): HumanizedCliError {
  const [spent] = SPENT_PLAN.exec(stripVTControlCharacters(raw)) ?? []
  if (spent) return { message: cutText(spent, MAX_QUOTE_LENGTH).trim(), recognized: true }
  const text = withoutLogMarks(raw)
  const rule = RULES.find(({ matches }) => matches(text))
  if (rule) return { message: rule.message({ cli, service: serviceNameIn(raw) }), recognized: true }
  const sentence = plainReason(text).split(/(?<=[.!?])\s/, 1)[0]!
  return { message: `${cli} ran into an issue: ${cutText(sentence, MAX_QUOTE_LENGTH)}`, recognized: false }
}

export function isContextTooLargeError(text: string): boolean {
  return /prompt is too long|context[ _](?:length|window)|maximum context|too many tokens|exceeds? (?:the )?(?:model )?context/i.test(
    text,
  )
}

/** Whether each further message would be refused, too: for the conversation's length, or for a picture or a page in it. */
export function isConversationRefused(text: string): boolean {
  return isContextTooLargeError(text) || /API Error: (?:400\b.{0,500}\bimage|.{0,500}\busage policy\b)/is.test(text)
}

/** Whether a program could not go on with a conversation because it has none of that name, or not in this folder. */
export function isUnknownSessionError(text: string): boolean {
  return UNKNOWN_SESSION.some((pattern) => pattern.test(text))
}

function withoutLogMarks(raw: string): string {
  return stripVTControlCharacters(raw)
    .replace(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z?\s+/gm, '')
    .replace(/^[ \t]*(?:ERROR|WARN|INFO|DEBUG|TRACE)\s+/gm, '')
    .replace(/\s+/g, ' ')
    .trim()
}

/** The answer of a service stands there as it came, in JSON, and perhaps in that of another one. */
export function plainReason(text: string): string {
  const { error, message, detail } = readCliLine(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)) ?? {}
  const reason = firstText(recordOf(error).message, message, detail)
  return reason ? plainReason(reason) : text
}

/** The maker's name from the first web address: "Notion" of `https://mcp.notion.com`. */
function serviceNameIn(raw: string): string | undefined {
  const host = /https?:\/\/((?:[\w-]+\.)+[a-z]{2,})(?![\w.-]*\w)/i.exec(raw)?.[1]
  const name = host
    ?.toLowerCase()
    .replace(/^mcp\.(?=.*\.)/, '')
    .split('.')
    .at(-2)
  return name && name[0]!.toUpperCase() + name.slice(1)
}
