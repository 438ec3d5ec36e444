const CHECK_INTERVAL_MS = 60_000

export function getTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}

/** For models, which know none. Without the time of day: services keep what they have read of instructions that stay the same. */
export function describeToday(now = Date.now()): string {
  const date = new Date(now).toLocaleDateString('en-US', { dateStyle: 'full' })
  return `Today is ${date} (time zone: ${getTimeZone()}).`
}

/** For models whose work may depend on the time of day, such as agents with a schedule. */
export function describeNow(now: number): string {
  const time = new Date(now).toLocaleString('en-US', { dateStyle: 'full', timeStyle: 'short' }).replace(/\s/g, ' ')
  return `It is ${time} (${getTimeZone()}).`
}

/** A moment such as 2027-01-04T09:00:00+01:00. */
export function toUsersClock(time: Date): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  return local + `${time}`.replace(/.*GMT(...)(..).*/, '$1:$2')
}

/** Node asks the system for its time zone only once. After a journey, agents would go on by the clocks at home. */
export function followTimeZone(): void {
  setInterval(() => {
    // With this it asks again. A zone that was chosen for the app alone stays.
    if (!process.env.TZ) delete process.env.TZ
  }, CHECK_INTERVAL_MS).unref()
}
