/**
 * Times in English, by the computer's clock. The browser's own formats keep the time zone in which they were made: on a page that
 * stays open during a journey, they would go on by the clocks at home.
 */
export function createTimeFormat(options: Intl.DateTimeFormatOptions): (time: number | Date) => string {
  const format = new Intl.DateTimeFormat('en-US', { ...options, timeZone: 'UTC' })
  return (time) => {
    const date = new Date(time)
    return format.format(date.getTime() - date.getTimezoneOffset() * 60_000)
  }
}
