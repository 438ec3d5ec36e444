/** The tools of the connected Google services, as models are told of them. */
import type { CONNECTORS_WITH_TOOLS } from '../pipedream-slugs.ts'

/**
 * What a model is told of one tool: the name to call, a text to choose it by and the shape of its
 * arguments. The names in required have to be keys of properties, but the type does not check
 * this. Each property is just an object to the compiler, so a misspelled schema keyword in it goes
 * unnoticed as well.
 */
export type ConnectorToolSpec = {
  name: string
  description: string
  /** A JSON schema. */
  inputSchema: { type: 'object'; properties: Record<string, object>; required?: string[] }
}

/**
 * The keys come from CONNECTORS_WITH_TOOLS, so a connector added there without an entry here, or
 * the reverse, does not compile. Readonly holds for the compiler alone; nothing is frozen at run
 * time. Limits and defaults stand only in the descriptions, not as schema keywords, so the
 * connectors must apply them themselves: Drive says 1 to 50 with 15 as usual, and listDriveFiles
 * passes the same numbers to readCount. What a tool cannot do, such as attaching files or inviting
 * guests, is told here too, so that the model can pass it on to the user.
 */
export const GOOGLE_TOOL_SPECS: Readonly<Record<(typeof CONNECTORS_WITH_TOOLS)[number], readonly ConnectorToolSpec[]>> =
  {
    gmail: [
      {
        name: 'tarvio_gmail_search',
        description: 'Search and read Gmail messages from the Gmail account connected in Tarvio.',
        inputSchema: {
          type: 'object',
          properties: {
            query: { type: 'string', description: 'Optional Gmail search query. Defaults to in:inbox.' },
            maxResults: {
              type: 'integer',
              description: 'How many messages to fetch, between 1 and 10. Defaults to 5.',
            },
            includeBody: {
              type: 'boolean',
              description: 'Whether to include cleaned message bodies. Defaults to true.',
            },
          },
        },
      },
      {
        name: 'tarvio_gmail_send',
        description:
          'Send an email from the Gmail account connected in Tarvio. It cannot attach files: tell the user so instead of sending without them.',
        inputSchema: {
          type: 'object',
          properties: {
            to: { type: 'string', description: 'Comma-separated recipient email addresses.' },
            cc: { type: 'string', description: 'Optional comma-separated CC recipients.' },
            bcc: { type: 'string', description: 'Optional comma-separated BCC recipients.' },
            subject: { type: 'string', description: 'Email subject line.' },
            body: { type: 'string', description: 'Plain-text email body.' },
            replyToMessageId: {
              type: 'string',
              description:
                'For an answer: the id of the message that it answers, so that it stands in the same thread.',
            },
          },
          required: ['to', 'subject', 'body'],
        },
      },
    ],
    calendar: [
      {
        name: 'tarvio_calendar_list_events',
        description:
          'List Google Calendar events from the Calendar account connected in Tarvio. An event without a time of day lasts whole days; its end is the day after the last. Only the main calendar is read, none of the others that the user may have.',
        inputSchema: {
          type: 'object',
          properties: {
            startDateTime: {
              type: 'string',
              description: 'Optional ISO datetime for the start of the range. Defaults to now.',
            },
            endDateTime: {
              type: 'string',
              description: 'Optional ISO datetime for the end of the range. Defaults to 7 days from now.',
            },
            maxResults: {
              type: 'integer',
              description: 'How many events to return, between 1 and 50. Defaults to 10.',
            },
          },
        },
      },
      {
        name: 'tarvio_calendar_create_event',
        description:
          'Create a Google Calendar event in the Calendar account connected in Tarvio. For whole days, give days without a time; the end is the day after the last. It invites nobody and repeats no event: tell the user so. Events that exist cannot be moved or cancelled with it: tell the user so instead of creating another.',
        inputSchema: {
          type: 'object',
          properties: {
            title: { type: 'string', description: 'Event title.' },
            startDateTime: { type: 'string', description: 'ISO datetime for the start of the event.' },
            endDateTime: { type: 'string', description: 'ISO datetime for the end of the event.' },
            description: { type: 'string', description: 'Optional event description.' },
            location: { type: 'string', description: 'Optional event location.' },
            timeZone: {
              type: 'string',
              description: "Optional IANA timezone such as America/Los_Angeles. Leave it out for the user's own.",
            },
          },
          required: ['title', 'startDateTime', 'endDateTime'],
        },
      },
    ],
    drive: [
      {
        name: 'tarvio_drive_list_files',
        description: 'List recently modified Google Drive files from the Drive account connected in Tarvio.',
        inputSchema: {
          type: 'object',
          properties: {
            maxResults: { type: 'integer', description: 'How many files to return, between 1 and 50. Defaults to 15.' },
          },
        },
      },
    ],
    classroom: [
      {
        name: 'tarvio_classroom_list_courses',
        description: 'List active Google Classroom courses from the Classroom account connected in Tarvio.',
        inputSchema: {
          type: 'object',
          properties: {
            maxResults: {
              type: 'integer',
              description: 'How many active courses to return, between 1 and 100. Defaults to 25.',
            },
          },
        },
      },
      {
        name: 'tarvio_classroom_list_coursework',
        description: 'List Google Classroom assignments from the Classroom account connected in Tarvio.',
        inputSchema: {
          type: 'object',
          properties: {
            startDate: {
              type: 'string',
              description: 'Optional start date in YYYY-MM-DD format. Defaults to the start of the current week.',
            },
            endDate: {
              type: 'string',
              description: 'Optional end date in YYYY-MM-DD format. Defaults to the end of the current week.',
            },
            courseName: { type: 'string', description: 'Optional partial course name match.' },
            includeWithoutDueDate: {
              type: 'boolean',
              description: 'Include assignments that do not have a due date. Defaults to false.',
            },
            maxResults: {
              type: 'integer',
              description: 'How many assignments to return, between 1 and 100. Defaults to 50.',
            },
          },
        },
      },
    ],
  }
