/*
 * Reads Google Classroom through the request function it is given and shapes the answers for a
 * model. One entry point lists courses with their next work, the other lists the assignments of a
 * range of days across courses. Both load the whole list of courses first and then ask for the
 * work of the chosen ones in parallel, through the same paging loop. A course whose work cannot be
 * read is reported beside the others, but a failure while loading the list of courses rejects the
 * whole call. Due days are local YYYY-MM-DD texts, so comparing them as text puts them in the
 * order of the calendar.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber } from '../../../window-bridge/shapes.ts'
import { toLocalDay } from '../../local-day.ts'
import { classroomDue, readRange } from './classroom-dates.ts'
import {
  readCount,
  readText,
  recordOf,
  recordsOf,
  type ServiceRequest,
  type ToolArguments,
  textOf,
} from './tool-arguments.ts'

const COURSES = 'https://classroom.googleapis.com/v1/courses'
/**
 * Applied after sorting, so the work that is cut off is due last or has no day.
 */
const MAX_ASSIGNMENTS_PER_COURSE = 5
/** A service that always names another page must not be asked for ever. */
const MAX_PAGES = 100
/**
 * It says "from the day of the last one" because others due on that same day may have been cut
 * off; starting a day later would lose them, while this way some come twice.
 */
const MORE_WORK =
  'These are not all assignments of the range. For the others, ask again from the day of the last one on, or raise maxResults.'

type Course = { id: string; name: string; section?: string }

export async function listClassroomCourses(request: ServiceRequest, { maxResults }: ToolArguments) {
  const count = readCount(maxResults, { usual: 10, min: 1, max: 25 })
  // Loaded in full even for a small count, since the names beyond it go into the message.
  const allCourses = await fetchCourses(request)
  const courses = allCourses.slice(0, count)
  const others = allCourses.slice(count).map(({ name }) => name)
  return {
    ...(others.length > 0 && { message: `There are more courses: ${others.join(', ')}` }),
    courses: await Promise.all(
      courses.map(async (course) => {
        // Caught inside the callback, because one rejection would otherwise make Promise.all throw
        // away the courses that could be read.
        try {
          const work = selectNextWork(await fetchCourseWork(request, course))
          return { ...course, assignments: work.slice(0, MAX_ASSIGNMENTS_PER_COURSE).map(summarizeAssignment) }
        } catch (error) {
          return { ...course, assignments: [], error: errorMessage(error) }
        }
      }),
    ),
  }
}

export async function listClassroomCoursework(request: ServiceRequest, args: ToolArguments) {
  const { startDate, endDate } = readRange(args, new Date())
  // An empty name is part of every text, so without a name the filter below keeps all courses.
  const courseName = readText(args.courseName).toLowerCase()
  const count = readCount(args.maxResults, { usual: 50, min: 1, max: 100 })

  const allCourses = await fetchCourses(request)
  const courses = allCourses.filter(({ name }) => name.toLowerCase().includes(courseName))
  // With a name that matches nothing, the names that do exist help the model to ask again: "maths"
  // is not part of "mathematics 9b", so it learns of "Mathematics 9b".
  const noWork =
    courses.length > 0 || !courseName
      ? `No Google Classroom assignments found between ${startDate} and ${endDate}.`
      : `No course has "${courseName}" in its name. There are: ${allCourses.map(({ name }) => name).join(', ')}`
  // Filled by the callbacks below as they fail, so its order is that of the failures and not that
  // of the courses.
  const skippedCourses: { courseId: string; courseName: string; error: string }[] = []
  const work = await Promise.all(
    courses.map(async (course) => {
      try {
        return (await fetchCourseWork(request, course)).map((item) => describeAssignment(course, item))
      } catch (error) {
        skippedCourses.push({ courseId: course.id, courseName: course.name, error: errorMessage(error) })
        return []
      }
    }),
  )
  // Both ends of the range count. Work without a day cannot be compared with it and stays only if
  // the caller asked for it.
  const found = work
    .flat()
    .filter(({ dueDate }) =>
      dueDate ? startDate <= dueDate && dueDate <= endDate : Boolean(args.includeWithoutDueDate),
    )
    .sort(compareAssignments)
  // The two messages exclude each other: one needs more finds than count, the other none at all.
  // The second is also held back when a course was skipped, since that course may have work in the
  // range.
  return {
    ...(found.length > count && { message: MORE_WORK }),
    range: { startDate, endDate },
    coursesQueried: courses.map(({ id, name }) => ({ id, name })),
    skippedCourses,
    assignments: found.slice(0, count),
    ...(found.length + skippedCourses.length === 0 && { message: noWork }),
  }
}

/**
 * A course without an id is dropped, as its work could not be asked for; one without a name stays
 * under a substitute.
 */
async function fetchCourses(request: ServiceRequest): Promise<Course[]> {
  const entries = await fetchPages(request, COURSES, 'courses', { studentId: 'me', courseStates: 'ACTIVE' })
  return entries.flatMap(({ id, name, section }) => {
    const course = { id: textOf(id), name: textOf(name) || 'Untitled course' }
    return course.id ? [{ ...course, ...(textOf(section) && { section: textOf(section) }) }] : []
  })
}

/**
 * Both callers sort by local day afterwards. That sort is stable, so for work of one course due on
 * the same day the order asked for here remains.
 */
function fetchCourseWork(request: ServiceRequest, { id }: Course) {
  return fetchPages(request, `${COURSES}/${encodeURIComponent(id)}/courseWork`, 'courseWork', {
    orderBy: 'dueDate asc,updateTime desc',
    courseWorkStates: 'PUBLISHED',
  })
}

/**
 * Collects the entries of a list over its pages. It ends at an empty token, at a token that was
 * seen before or at the page limit. The first round runs with the empty token, which adds no
 * parameter. If one page fails, the call rejects and the entries gathered so far are lost.
 */
async function fetchPages(request: ServiceRequest, address: string, list: string, query: Record<string, string>) {
  const entries: Record<string, unknown>[] = []
  const seen = new Set<string>()
  for (let pageToken = ''; !seen.has(pageToken) && seen.size < MAX_PAGES; ) {
    seen.add(pageToken)
    const parameters = new URLSearchParams({ pageSize: '100', ...query, ...(pageToken && { pageToken }) })
    const page = recordOf(await request(`${address}?${parameters}`))
    entries.push(...recordsOf(page[list]))
    pageToken = textOf(page.nextPageToken)
    if (!pageToken) break
  }
  return entries
}

/** Google begins with the oldest, which was due months ago. What has no day follows. */
function selectNextWork(work: Record<string, unknown>[]) {
  const today = toLocalDay(new Date())
  // "later" stands in for a missing day: letters sort after digits, so such work passes the filter
  // and comes last. As only days are compared, work that was due earlier today still counts as
  // next.
  const dayOf = (item: Record<string, unknown>) => classroomDue(item).dueDate ?? 'later'
  return work.filter((item) => dayOf(item) >= today).sort((one, other) => dayOf(one).localeCompare(dayOf(other)))
}

function summarizeAssignment(item: Record<string, unknown>) {
  return {
    id: textOf(item.id),
    title: textOf(item.title) || 'Untitled assignment',
    description: textOf(item.description),
    dueDate: classroomDue(item).dueDate,
    state: textOf(item.state),
    maxPoints: isNumber(item.maxPoints) ? item.maxPoints : null,
    materials: recordsOf(item.materials).map(({ driveFile, link, youtubeVideo }) => {
      const { driveFile: file } = recordOf(driveFile)
      // The first title that is not empty names the material. A Drive file lies one level deeper
      // than the others, in a driveFile within driveFile.
      const titled = [file, link, youtubeVideo].map((material) => textOf(recordOf(material).title))
      return titled.find(Boolean) ?? 'Attachment'
    }),
  }
}

function describeAssignment(course: Course, item: Record<string, unknown>) {
  return {
    id: textOf(item.id),
    courseId: course.id,
    courseName: course.name,
    courseSection: course.section ?? '',
    title: textOf(item.title) || 'Untitled assignment',
    description: textOf(item.description),
    ...classroomDue(item),
    state: textOf(item.state),
    alternateLink: textOf(item.alternateLink),
    maxPoints: isNumber(item.maxPoints) ? item.maxPoints : null,
    materials: recordsOf(item.materials).flatMap(describeMaterial),
  }
}

/**
 * Gives a list of one or none for flatMap, so a material that is neither a link nor a Drive file,
 * such as a video, disappears from the result.
 */
function describeMaterial({ link, driveFile }: Record<string, unknown>) {
  if (link) {
    const { title, url } = recordOf(link)
    return [{ type: 'link', title: textOf(title) || textOf(url), url: textOf(url) }]
  }
  if (!driveFile) return []
  const { title, alternateLink } = recordOf(recordOf(driveFile).driveFile)
  return [{ type: 'driveFile', title: textOf(title) || 'Drive file', url: textOf(alternateLink) }]
}

type Assignment = ReturnType<typeof describeAssignment>

/** By the day they are due; those without one follow by name. */
function compareAssignments(one: Assignment, other: Assignment): number {
  // Equal days give 0, the time of day does not count, and the stable sort then keeps the order of
  // the courses.
  if (one.dueDate && other.dueDate) return one.dueDate === other.dueDate ? 0 : one.dueDate < other.dueDate ? -1 : 1
  if (one.dueDate || other.dueDate) return one.dueDate ? -1 : 1
  return one.courseName.localeCompare(other.courseName) || one.title.localeCompare(other.title)
}
