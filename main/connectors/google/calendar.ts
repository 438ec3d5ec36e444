import {
  readCount,
  readText,
  recordOf,
  recordsOf,
  type ServiceRequest,
  type ToolArguments,
  textOf,
} from './tool-arguments.ts'

const EVENTS = 'https://www.googleapis.com/calendar/v3/calendars/primary/events'
const DAY_MS = 24 * 3_600_000
const WEEK_MS = 7 * DAY_MS
/** Of a meeting of the whole company, the guests would take the place of the day's other events. */
const MAX_ATTENDEES = 20
const DAY = /^\d{4}-\d{2}-\d{2}$/
/** The rest of the range would look free. */
const MORE_EVENTS =
  'These are not all events of the range. For the others, ask again from the start of the last one, or with a higher maxResults.'
/** A date, with or without a time, that does not say in which time zone. */
const LOCAL_TIME = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{1,2}:\d{2})(:\d{2})?(?:\.\d+)?)?$/

export async function listCalendarEvents(request: ServiceRequest, args: ToolArguments) {
  const now = Date.now()
  const startDateTime = readTime(args.startDateTime) ?? new Date(now).toISOString()
  const end = readText(args.endDateTime)
  const start = Date.parse(startDateTime)
  const usualEnd = (start < now + WEEK_MS ? now : start) + WEEK_MS
  const endDateTime = readTime(DAY.test(end) ? `${end}T24:00` : end) ?? new Date(usualEnd).toISOString()
  const query = new URLSearchParams({
    singleEvents: 'true',
    orderBy: 'startTime',
    timeMin: startDateTime,
    timeMax: endDateTime,
    maxResults: String(readCount(args.maxResults, { usual: 10, min: 1, max: 50 })),
  })
  const { items, nextPageToken } = recordOf(await request(`${EVENTS}?${query}`))
  return {
    ...(Boolean(nextPageToken) && { message: MORE_EVENTS }),
    range: { startDateTime, endDateTime },
    events: recordsOf(items).map(describeEvent),
  }
}

export async function createCalendarEvent(request: ServiceRequest, args: ToolArguments) {
  const title = readText(args.title)
  const timeZone = readText(args.timeZone)
  const start = readTime(args.startDateTime, timeZone)
  const end = readTime(args.endDateTime, timeZone)
  if (!title) throw new Error('Missing event title')
  if (!start) throw new Error('Missing or invalid startDateTime')
  if (!end) throw new Error('Missing or invalid endDateTime')

  const { description, location } = args
  const event = recordOf(
    await request(EVENTS, {
      method: 'POST',
      body: {
        summary: title,
        description: readText(description),
        location: readText(location),
        ...(readWholeDays(args) ?? { start: inZone(start, timeZone), end: inZone(end, timeZone) }),
      },
    }),
  )
  return {
    created: true,
    id: event.id ?? null,
    htmlLink: event.htmlLink ?? null,
    title: textOf(event.summary) || title,
    start: whenOf(event.start) ?? start,
    end: whenOf(event.end) ?? end,
  }
}

function inZone(dateTime: string, timeZone: string) {
  return { dateTime, ...(timeZone && { timeZone }) }
}

/** null when a time of day was given. Google counts the last day's following one as the end. */
function readWholeDays(args: ToolArguments) {
  const [start, end] = [readText(args.startDateTime), readText(args.endDateTime)]
  if (!DAY.test(start) || !DAY.test(end)) return null
  const nextDay = new Date(Date.parse(start) + DAY_MS).toISOString().slice(0, 10)
  return { start: { date: start }, end: { date: end > start ? end : nextDay } }
}

/** In UTC, or as it was given where the event's own time zone tells what it means; null for what is no time. */
function readTime(value: unknown, timeZone = ''): string | null {
  const text = readText(value)
  const time = new Date(DAY.test(text) ? `${text}T00:00` : text) // a day alone would be one in UTC
  if (Number.isNaN(time.getTime())) return null
  const [, date, clock = '00:00', seconds = ':00'] = (timeZone && LOCAL_TIME.exec(text)) || []
  return date ? `${date}T${clock.padStart(5, '0')}${seconds}` : time.toISOString()
}

function describeEvent(event: Record<string, unknown>) {
  const attendees = recordsOf(event.attendees)
  const { entryPoints } = recordOf(event.conferenceData)
  const video = recordsOf(entryPoints).find(({ entryPointType }) => entryPointType === 'video')
  return {
    id: event.id,
    status: event.status,
    title: textOf(event.summary) || '(untitled event)',
    description: textOf(event.description),
    location: textOf(event.location),
    htmlLink: textOf(event.htmlLink),
    start: whenOf(event.start),
    end: whenOf(event.end),
    // As for a birthday. Without this and the user's own answer, hours would look taken that are free.
    ...(event.transparency === 'transparent' && { isBusy: false }),
    ...(video && { meetingLink: video.uri }),
    ...(attendees.length > MAX_ATTENDEES && { attendeeCount: attendees.length }),
    attendees: attendees
      .filter(({ self }, index) => index < MAX_ATTENDEES || self)
      .map(({ email, displayName, responseStatus, self }) => ({
        email: textOf(email),
        displayName: textOf(displayName),
        responseStatus: textOf(responseStatus),
        ...(self === true && { isUser: true }),
      })),
  }
}

function whenOf(value: unknown): string | null {
  const { dateTime, date } = recordOf(value)
  return textOf(dateTime) || textOf(date) || null
}
