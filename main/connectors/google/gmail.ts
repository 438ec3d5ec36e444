/*
 * Searches and sends mail through the Gmail API, with a request function given by the caller. A
 * search first gets a list of ids, then loads each message in full and reduces it to the fields a
 * model needs. Sending checks the fields, looks up the thread if the mail is an answer, builds the
 * mail text and posts it encoded. Nothing is kept between calls.
 */
import { cutText, markCut } from '../../cut-text.ts'
import { listAttachments, readMailBody } from './mail-body.ts'
import { writeMailText } from './mail-text.ts'
import {
  collapseWhitespace,
  readCount,
  readText,
  recordOf,
  recordsOf,
  type ServiceRequest,
  type ToolArguments,
  textOf,
} from './tool-arguments.ts'

const MESSAGES = 'https://gmail.googleapis.com/gmail/v1/users/me/messages'
/**
 * The mark for a cut comes on top of this length.
 */
const MAX_BODY_LENGTH = 4_000
const MAX_SNIPPET_LENGTH = 500

export async function searchGmail(request: ServiceRequest, args: ToolArguments) {
  const query = readText(args.query) || 'in:inbox'
  const maxResults = readCount(args.maxResults, { usual: 5, min: 1, max: 10 })
  // A missing or null value means yes; an explicit false leaves the body empty.
  const withBody = Boolean(args.includeBody ?? true)

  const list = recordOf(await request(`${MESSAGES}?${new URLSearchParams({ maxResults: `${maxResults}`, q: query })}`))
  const found = recordsOf(list.messages)
  if (found.length === 0) return { query, messages: [], message: 'No matching Gmail messages found.' }
  // The results keep the order of the list, which the hint for the next page relies on. One
  // message that cannot be loaded fails the whole search.
  const messages = await Promise.all(
    found.map(async ({ id, threadId }) => {
      const message = recordOf(await request(`${MESSAGES}/${encodeURIComponent(textOf(id))}?format=full`))
      // The loaded message comes last, so its own ids win and those of the list only fill gaps.
      return { id, threadId, ...message }
    }),
  )
  const more = Boolean(list.nextPageToken) && { message: describeOthers(recordOf(messages.at(-1))) }
  return {
    query,
    resultSizeEstimate: list.resultSizeEstimate,
    ...more,
    messages: messages.map((message) => describeMessage(message, withBody)),
  }
}

/** With a day after "before:", all that came earlier on the same one would be left out. */
function describeOthers({ internalDate }: Record<string, unknown>): string {
  // Milliseconds become whole seconds, and one more second keeps mails that share the second of
  // the last one: 1798977600500 gives 1798977600, then 1798977601. That is why the last mail comes
  // again.
  const next = Math.floor(Number(internalDate) / 1_000) + 1
  return `These are only the newest of all that match, and resultSizeEstimate is a rough guess. For the next ones, add before:${next} to the query; the last one here comes again with them.`
}

export async function sendGmail(request: ServiceRequest, args: ToolArguments) {
  const to = readRecipients(args.to)
  const subject = readText(args.subject)
  // Taken as written, with its outer blanks and line breaks; trimming happens only in the check
  // below.
  const body = textOf(args.body)
  // These checks stand before the first request, so an incomplete mail neither looks up a thread
  // nor sends anything.
  if (!to) throw new Error('Missing recipient email address')
  if (!subject) throw new Error('Missing subject')
  if (!body.trim()) throw new Error('Missing email body')
  const answeredId = readText(args.replyToMessageId)
  // Without an id to answer, thread stays undefined and is left out of the request, so the mail
  // belongs to no given thread.
  const { threadId: thread, references = [] } = answeredId ? await findThread(request, answeredId) : {}
  const mail = writeMailText({
    to,
    cc: readRecipients(args.cc),
    bcc: readRecipients(args.bcc),
    subject,
    references,
    body,
  })
  // Buffer.from writes the text as UTF-8, and the URL form of base64 is what Gmail expects in raw.
  const raw = Buffer.from(mail).toString('base64url')
  const {
    id = null,
    threadId = null,
    labelIds,
  } = recordOf(
    await request(`${MESSAGES}/send`, { method: 'POST', body: { raw, ...(thread && { threadId: thread }) } }),
  )
  return { sent: true, id, threadId, labelIds: Array.isArray(labelIds) ? labelIds : [] }
}

/** Some models write a list of its own, and the mail would go out without those in it. */
function readRecipients(value: unknown): string {
  return Array.isArray(value) ? value.map(readText).filter(Boolean).join(', ') : readText(value)
}

/** Other mail programs go by the references, and Gmail by its own id. */
async function findThread(request: ServiceRequest, messageId: string) {
  const { threadId, payload } = recordOf(await request(`${MESSAGES}/${encodeURIComponent(messageId)}?format=metadata`))
  const headers = readHeaders(recordOf(payload))
  // The id of the answered mail goes last, after those it refers to itself: "<a@x>" and "<b@x>"
  // give both in this order. Text outside angle brackets is dropped, and no match gives an empty
  // list.
  const references = `${headers.get('references') ?? ''} ${headers.get('message-id') ?? ''}`.match(/<[^<>\s]+>/g) ?? []
  return { threadId: textOf(threadId), references }
}

function readHeaders({ headers }: Record<string, unknown>): Map<string, string> {
  // Header names may come in any case, so they are looked up in lower case. If a name comes twice,
  // the later value wins.
  return new Map(recordsOf(headers).map(({ name, value }) => [textOf(name).toLowerCase(), textOf(value)]))
}

function describeMessage(message: Record<string, unknown>, withBody: boolean) {
  const payload = recordOf(message.payload)
  const headers = readHeaders(payload)
  // An attachment without a file name is still listed, so that the model knows there is more than
  // the body.
  const attachments = listAttachments(payload).map(({ filename }) => textOf(filename) || 'an attached mail')
  const { labelIds } = message
  const [cc, replyTo] = [headers.get('cc'), headers.get('reply-to')]
  return {
    id: textOf(message.id),
    threadId: textOf(message.threadId),
    from: headers.get('from') ?? '',
    to: headers.get('to') ?? '',
    ...(cc && { cc }),
    ...(replyTo && { replyTo }),
    subject: headers.get('subject') || '(no subject)',
    date: headers.get('date') || textOf(message.internalDate),
    snippet: cutText(collapseWhitespace(textOf(message.snippet)), MAX_SNIPPET_LENGTH),
    body: withBody ? markCut(collapseWhitespace(readMailBody(payload)), MAX_BODY_LENGTH) : '',
    ...(attachments.length > 0 && { attachments }),
    labelIds: Array.isArray(labelIds) ? labelIds : [],
  }
}
