/** Orbs run in sandboxed frames of the page, which have no bridge of their own. */
import type { PageLink } from './page-link.ts'

type PageDocument = { querySelectorAll(selector: string): Iterable<unknown> }
type Frame = { contentWindow: { postMessage(message: unknown, targetOrigin: string): void } | null }

/** Hands every due job of an orb to all frames that run scripts; the orb's id tells each whether it is meant. */
export function forwardScheduledJobs(link: PageLink, page: PageDocument): void {
  link.on('tarvio:cron-job-fire', (orbId, action) => {
    for (const frame of page.querySelectorAll('iframe[sandbox~="allow-scripts" i]') as Iterable<Frame>) {
      // A sandboxed frame has no origin that could be named as the target.
      frame.contentWindow?.postMessage({ type: 'cron_job_fire', orbId, action }, '*')
    }
  })
}
