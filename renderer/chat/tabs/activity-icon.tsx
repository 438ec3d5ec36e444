/*
 * Shows a waiting or a working glyph for a tab, and nothing for an idle one.
 */
import { icons } from '../../kit/index.ts'
import { isBusy, type SessionTab } from '../../state/session-tab.ts'

type ActivityIconProps = { tab: Pick<SessionTab, 'status' | 'currentActivity' | 'pendingPlan'> }

/** Before the title of a tab in which something runs or waits for the user. */
export function ActivityIcon({ tab }: ActivityIconProps) {
  const { currentActivity } = tab
  // A pending plan counts as waiting only once the tab is no longer busy, while a "Waiting for "
  // activity wins even over a busy tab.
  const isWaiting = currentActivity.startsWith('Waiting for ') || (tab.pendingPlan !== null && !isBusy(tab))
  if (!isWaiting && !isBusy(tab) && currentActivity !== 'Starting...' && currentActivity !== 'Thinking...') return null
  const Glyph = isWaiting ? icons.waiting : icons.working
  return (
    <span className="tab-activity" role="img" aria-label={isWaiting ? 'Waiting for you' : 'Working'}>
      <Glyph size={12} weight="fill" />
    </span>
  )
}
