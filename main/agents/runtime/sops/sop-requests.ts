/** What the pages do with the departments' procedures. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { SopRecord, SopWriteResult } from '../../../../window-bridge/sops.ts'
import type { AnswerRequest } from '../../../app/page-calls.ts'
import type { SopManager } from './sop-manager.ts'

export function answerSopRequests(answer: AnswerRequest, sopManager: SopManager): void {
  answer('dori:sop-list', (departmentId) => sopManager.listSOPs(departmentId))
  answer('dori:sop-get', (departmentId, name) => sopManager.getSOP(departmentId, name))
  answer('dori:sop-create', (departmentId, name, content) =>
    write(() => sopManager.createSOP(departmentId, name, content)),
  )
  answer('dori:sop-update', (departmentId, name, content) =>
    write(() => sopManager.updateSOP(departmentId, name, content)),
  )
  // Without an `error`, `success: false` means that there was no such procedure. A removal that
  // fails throws past this handler.
  answer('dori:sop-delete', (departmentId, name) => ({ success: sopManager.deleteSOP(departmentId, name) }))
}

/**
 * createSOP and updateSOP throw for an id that leads elsewhere or a file that can't be written.
 * The page gets that sentence as `error`. The two reads do without this, since a refused id gives
 * them an empty list or null.
 */
function write(work: () => SopRecord): SopWriteResult {
  try {
    return { success: true, record: work() }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}
