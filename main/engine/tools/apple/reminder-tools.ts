/*
 * Lists and adds reminders in the Mac's Reminders application through scripts that take their
 * values from `given`. Listing reads the named list, or the default one when no name is given, and
 * adding writes to the default list. Both answer failures of the script with an error field, so
 * the model gets a sentence and not an exception.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { toLocalTime } from '../../../local-day.ts'
import { textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { readCalendarDate } from './local-date.ts'
import { runScript, type ScriptRunner } from './run-script.ts'

const LIST_TIMEOUT_MS = 8_000
const CREATE_TIMEOUT_MS = 5_000
const MAX_MESSAGE_LENGTH = 100
/**
 * The script prints one more than this. The 31st is not shown and only proves that there are more.
 */
const MAX_REMINDERS = 30
const NO_ACCESS = 'Reminders access denied. Go to System Settings → Privacy & Security → Reminders and enable access.'

/**
 * One question for each property of all reminders: one for each reminder takes seconds. Prints what the lists are called when
 * none has that name.
 */
const LIST_REMINDERS = `
const app = Application('Reminders')
const read = ({ reminders }) => {
  const [names, dueDates, completed, bodies, priorities] =
    ['name', 'dueDate', 'completed', 'body', 'priority'].map((property) => reminders[property]())
  return names
    .map((name, index) => ({
      name,
      dueDate: dueDates[index] || null,
      completed: completed[index],
      body: (bodies[index] || '').slice(0, 100),
      priority: priorities[index],
    }))
    .filter(({ completed }) => given.withCompleted || !completed)
    .slice(0, ${MAX_REMINDERS + 1})
}
const lists = given.list ? app.lists.name() : []
const place = lists.findIndex((name) => name.toLowerCase() === given.list.toLowerCase())
JSON.stringify(place >= 0 ? read(app.lists[place]) : given.list ? { lists } : read(app.defaultList()))`

/**
 * The due date is left out altogether when there is none, so no Date is made from null.
 */
const SET_REMINDER = `
const app = Application('Reminders')
const { name, body, due } = given
app.defaultList().reminders.push(app.Reminder({ name, body, ...(due && { dueDate: new Date(due) }) }))
JSON.stringify('created')`

export function createReminderTools({ programs }: { programs: ScriptRunner }) {
  return {
    async list_reminders(args) {
      const given = { list: textOf(args['list_name']), withCompleted: Boolean(args['include_completed']) }
      try {
        const printed = await runScript(programs, LIST_REMINDERS, given, LIST_TIMEOUT_MS)
        // Reminders are printed as an array. An object means that no list has that name, and it
        // carries the names that do exist for the model to choose from.
        if (isRecord(printed)) return { error: `There is no list "${given.list}".`, lists: printed['lists'] }
        // A reminder without a due date keeps its null. Passing that to Date would give 1970.
        const reminders = (Array.isArray(printed) ? printed : []).map(({ dueDate, ...reminder }) => ({
          ...reminder,
          dueDate: dueDate && toLocalTime(new Date(dueDate)),
        }))
        const note = reminders.length > MAX_REMINDERS && `Only the first ${MAX_REMINDERS} are listed. There are more.`
        return { ...(note && { note }), reminders: reminders.slice(0, MAX_REMINDERS) }
      } catch {
        return { error: NO_ACCESS }
      }
    },

    async set_reminder(args) {
      const { title, due_date: dueDate } = args
      const dueText = textOf(dueDate)
      try {
        // Read inside the try and before the script runs: "tomorrow 5pm" gives an error and
        // creates nothing. A date without a time, such as 2026-03-25, is due at local midnight,
        // when that day begins.
        const due = dueText ? readCalendarDate(dueText).at : null
        const given = { name: textOf(title), body: textOf(args['notes']), due }
        await runScript(programs, SET_REMINDER, given, CREATE_TIMEOUT_MS)
        // Repeats the due date as the model wrote it, not as it was read.
        return { success: true, title, due: dueText || 'no due date' }
      } catch (error) {
        // The message is cut to 100 characters, because the error of a script can be long.
        return { error: `Could not create reminder: ${errorMessage(error).slice(0, MAX_MESSAGE_LENGTH)}` }
      }
    },
  } satisfies ToolExecutors
}
