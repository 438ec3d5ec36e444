/*
 * Shows the page's current notices as toasts. They stand in the order of KINDS, not in the order
 * they were told, and a kind without a notice draws nothing. Removing them is left to the notices
 * store's timer.
 */
import { BriefToast, Toasts } from '../kit/index.ts'
import { useAgentsPage } from './agents-page-context.ts'
import type { NoticeKind } from './notices.ts'

const KINDS: NoticeKind[] = ['reimport', 'skill', 'move', 'delete', 'export']

/** Above the drawer, in which most of it is done. */
export function PageNotices() {
  const notices = useAgentsPage().useNotices((state) => state.notices)
  return (
    <Toasts at="bottom-center" level="notice">
      {KINDS.map((kind) => {
        const notice = notices[kind]
        return (
          notice && (
            <BriefToast key={kind} tone={notice.tone}>
              {notice.text}
            </BriefToast>
          )
        )
      })}
    </Toasts>
  )
}
