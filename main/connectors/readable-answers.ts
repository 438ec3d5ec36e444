/**
 * What some services answer, as a person reads it. They put a dozen remarks around each sentence: of a page, a board or a list of
 * issues, a model would get no more than the beginning.
 */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { mailToText, withoutGaps } from '../model-text/html-text.ts'
import { parseJson } from '../parse-json.ts'
import { getTimeZone, toUsersClock } from '../time-zone.ts'
import { toPlainClickup } from './clickup-texts.ts'
import { isGithubAddress, toPlainGithub, withEncodedFile, withNextPage } from './github-texts.ts'
import { isGmailAddress, withEncodedMail, withReadableMails } from './google/readable-mails.ts'

/** For an answer without a word, as Outlook gives to a mail: some models would send it again. */
export const WENT_WELL = '(It went well. The service has answered nothing else.)'

/** Behind an answer: an agent that works by the clock would fail again and again, and the user would not know why. */
export function adviceFor(status: number): string {
  return status === 401
    ? '\nIf the service takes the access no more, tell the user to reconnect it in the Connectors panel.'
    : ''
}

/**
 * By the beginning of the addresses, the names of what nobody misses there: looks, addresses of the API itself, and what is said
 * elsewhere in the same answer. What has to be sent back when something is changed stays, and what the request itself names.
 */
const REMARKS: Record<string, RegExp> = {
  'api.notion.com': named``,
  'slack.com': named`
    image_.+ thumb_.+ original_.+ external_.+ pending_.+ tz_.+ avatar_hash color status_(?!text$).+ .+_normalized
    first_name last_name who_can_share_contact_card team_id user_team context_team_id shared_team_ids
    is_(?!admin|bot|archived|private|member|im$).+ unlinked creator last_set updated previous_names properties
    media_display_type pretty_type permalink_public public_url_shared display_as_bot file_access has_rich_preview editable`,
  'docs.googleapis.com': named`documentStyle namedStyles`,
  'slides.googleapis.com': named`masters layouts notesMaster transform size style (?!slide).+Properties`,
  'sheets.googleapis.com': named`spreadsheetTheme .+Format .+Metadata`,
  'www.googleapis.com/calendar/': named`
    kind etag iCalUID sequence created updated creator originalStartTime conferenceSolution conferenceId label`,
  'api.github.com': named`
    (?!html_|.*download_|upload_|clone_|target_|details_).+_url .*node_id gravatar_id user_view_type site_admin _links
    verification .+_summary has_.+ color default watchers.* forks permissions`,
  'api.linear.app': named``,
  'api.trello.com': named`
    nodeId limits prefs badges cover labelNames descData idLabels idOrganization idMembersVoted uses checkItemStates
    manualCoverAttachment subscribed isTemplate pinned dueReminder shortLink shortUrl`,
  'api.atlassian.com': named`
    self expand avatar.+ iconUrl statusCategory statuscategorychangedate votes watches workratio creator active timeZone
    accountType hierarchyLevel simplified projectTypeKey`,
  'graph.microsoft.com': named`
    @odata\.(?!nextLink|count).+ changeKey conversationIndex parentFolderId internetMessageId webLink inferenceClassification`,
  'api.hubapi.com/crm/v3/objects/': named`createdAt updatedAt archived hs_object_id`,
  'api.hubapi.com/crm/v3/properties/': named`
    createdAt updatedAt archived displayOrder groupName fieldType modificationMetadata formField dataSensitivity
    externalOptions hasUniqueValue hubspotDefined hidden calculated`,
  'api.hubapi.com': named``,
  'api.airtable.com/v0/meta/': named`color isReversed prefersSingleRecordLink inverseLinkFieldId isValid`,
  'api.airtable.com': named``,
  'app.asana.com': named`
    resource_type hearted hearts num_hearts liked likes num_likes is_formula_field is_value_read_only enabled color
    assignee_status photo`,
  'api.clickup.com': named`
    color initials profilePicture avatar watchers sharing permission_level text_content project team_id custom_item_id
    features access hide_from_guests tag_.+ role_.+ last_active date_joined date_invited invited_by group_assignees locations`,
  'api.monday.com': named``,
  'salesforce.com/services/data/': named`
    url childRelationships .+able ai.+ autoNumber byteLength calculated cascadeDelete caseSensitive default.+ dependentPicklist
    deprecated.+ digits display.+ encrypted formulaTreat.+ high.+ htmlFormatted idLookup nameField namePointing polymorphic.+
    precision queryByDistance restricted.+ scale soapType unique writeRequires.+`,
}

/** By host, those whose answers are made plain in another way than `toPlain` does. */
const OTHER_WAYS: Partial<Record<string, typeof toPlain>> = {
  'api.github.com': toPlainGithub,
  'api.clickup.com': toPlainClickup,
  'api.monday.com': toPlainMonday,
}

function named({ raw: [names = ''] }: TemplateStringsArray): RegExp {
  return new RegExp(`^(?:${names.trim().replace(/\s+/g, '|')})$`)
}

/** Models would name that hour to the user, or the day after. */
const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:[\d:.]+(?:Z|\+00:?00)$/

/** Linear names no more unless it is asked to, and only tells whether there are others when it is asked for that, too. */
const LINEAR_PAGE_SIZE = 50
const MORE_NODES = 'There may be more. Ask with first, after and pageInfo { hasNextPage endCursor }.'
/** So does Monday. */
const MONDAY_PAGE_SIZE = 25
const MORE_ITEMS = 'There may be more. Ask for boards with limit and page, and for items with limit and cursor.'

/** Whether the answer gets much shorter. */
export function isWordy(url: string): boolean {
  return isGmailAddress(url) || findRemarks(url) !== undefined
}

export async function withReadableAnswer(url: string, answer: string): Promise<string> {
  if (isGmailAddress(url)) return withReadableMails(answer)
  const remarks = findRemarks(url)
  if (!remarks || parseJson(answer) === undefined) return answer
  const isGithubs = isGithubAddress(url)
  const toPlainPart = OTHER_WAYS[new URL(url).hostname] ?? toPlain
  // Called for the innermost values first.
  const plain: unknown = JSON.parse(answer, function (name, value) {
    if (name && (value === null || (remarks.test(name) && !url.includes(name)))) return undefined
    // Of a milestone in GitHub and of an event in Salesforce: in America, that moment is on the day before.
    const isDay = name === 'due_on' || this.IsAllDayEvent === true
    const moment = !isDay && isText(value) && UTC_TIME.test(value) && Date.parse(value)
    return toPlainPart(name, moment ? toUsersClock(new Date(moment)) : value)
  })
  return JSON.stringify(isGithubs ? withNextPage(url, plain) : plain)
}

/** The body of a request that a model has written, with the mail or file in it as the service wants it. */
export function withEncodedText(url: string, body: string): string {
  return isGmailAddress(url) ? withEncodedMail(body) : withEncodedFile(url, body)
}

function findRemarks(url: string): RegExp | undefined {
  const { hostname, pathname } = URL.parse(url) ?? {}
  const address = `${hostname}${pathname}`.replace(/^[\w.-]+\.(?=salesforce\.com\/)/, '') // each company has its own
  return Object.entries(REMARKS).find(([place]) => address.startsWith(place))?.[1]
}

function toPlain(name: string, value: unknown): unknown {
  if (name === 'paragraphStyle' && isRecord(value)) return value.namedStyleType // tells the headings
  if (name === 'textStyle' && isRecord(value)) return value.link
  if (Array.isArray(value)) {
    const pieces = value.map(readPiece)
    return pieces.length > 0 && pieces.every(isText) ? pieces.join('') : value
  }
  if (!isRecord(value)) return value
  if (isText(value.ts)) return toPlainMessage(value.ts, value)
  if (value.contentType === 'html' && isText(value.content)) return withoutGaps(mailToText(value.content)) // in Outlook and Teams
  if (value.majorDimension === 'ROWS' && Array.isArray(value.values)) return toNumberedRows(value.range, value.values)
  if (isText(value.address) && Array.isArray(value.text)) return toNumberedRows(value.address, value.text)
  if (isRecord(value.thumbnails)) return { ...value, thumbnails: undefined } // with a file in Airtable
  if (isRecord(value.start) && isRecord(value.end) && !lastsWholeDays(value)) {
    return { ...value, start: toUsersTime(value.start), end: toUsersTime(value.end) }
  }
  const { nodes, pageInfo } = value
  if (Array.isArray(nodes) && nodes.length === LINEAR_PAGE_SIZE && !pageInfo) return { message: MORE_NODES, ...value }
  if (value.object !== 'block' || !isText(value.type)) return value
  const { id, type, has_children } = value
  return { id, ...(has_children === true && { has_children }), type, [type]: value[type] }
}

function toPlainMonday(_name: string, value: unknown): unknown {
  if (!isRecord(value)) return value
  const list = value.boards ?? value.items
  const mayGoOn = Array.isArray(list) && list.length === MONDAY_PAGE_SIZE && !value.cursor
  return mayGoOn ? { message: MORE_ITEMS, ...value } : value
}

/** Of a table in Google Sheets or Excel. Models miscount long lists, and would write into the row of somebody else. */
function toNumberedRows(range: unknown, rows: unknown[]) {
  const first = Number(/(\d*)(?::\w+)?$/.exec(`${range}`)?.[1] || 1)
  return { range, valuesByRow: Object.fromEntries(rows.map((row, index) => [first + index, row])) }
}

/** Of Slack. It counts the seconds since 1970, which models turn into wrong days. */
function toPlainMessage(ts: string, message: Record<string, unknown>) {
  const time = new Date(Number(ts) * 1_000).toLocaleString('en-US', { dateStyle: 'medium', timeStyle: 'short' })
  const isTyped = Boolean(message.client_msg_id) // by a person: its text says all. Those of programs may have none.
  return { time, ...message, ...(isTyped && { client_msg_id: undefined, blocks: undefined }) }
}

/** Of an event in Outlook. Only its times tell where nothing else was asked for. */
function lastsWholeDays({ isAllDay, start, end }: Record<string, unknown>): boolean {
  return isAllDay === undefined ? /T00:00.*T00:00/.test(JSON.stringify([start, end])) : isAllDay === true
}

/** Outlook tells in UTC when a meeting begins: some models would name that hour to the user. */
function toUsersTime(moment: Record<string, unknown>) {
  const time = new Date(`${moment.dateTime}Z`)
  if (moment.timeZone !== 'UTC' || Number.isNaN(time.getTime())) return moment
  return { dateTime: time.toLocaleString('sv').replace(' ', 'T'), timeZone: getTimeZone() }
}

/** Of a text that stands there in pieces, as in Notion, Google Docs and Jira; undefined for anything else. */
function readPiece(piece: unknown): unknown {
  if (!isRecord(piece)) return undefined
  if (piece.paragraphMarker) return '' // in Google Slides, before each paragraph
  if (piece.type === 'hardBreak') return '\n' // in Jira
  const { content } = isRecord(piece.textRun) ? piece.textRun : {}
  const text =
    piece.plain_text ?? content ?? readInserted(piece.attrs) ?? (piece.type === 'text' ? piece.text : undefined)
  const [, address] = /"(?:href|url)":"(http[^"]+)"/.exec(JSON.stringify(piece)) ?? []
  return isText(text) && address && address !== text ? `[${text}](${address})` : text
}

/** A mention, a day or a link to another issue in Jira. */
function readInserted(attributes: unknown): unknown {
  if (!isRecord(attributes)) return undefined
  const { text, url, timestamp } = attributes
  return text ?? url ?? (timestamp && new Date(Number(timestamp)).toLocaleDateString('sv', { timeZone: 'UTC' }))
}
