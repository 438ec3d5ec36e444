/*
 * Shows one warning for each agent file that could not be read, with the file and its error, and
 * draws nothing when there are none.
 */
import { useEffect, useState } from 'react'
import type { UnreadableAgent } from '../../window-bridge/agents.ts'
import { settle } from '../../window-bridge/result.ts'
import { Note } from '../kit/index.ts'

/** They are missing in all lists, which nobody would notice. */
export function UnreadableAgents() {
  const [unreadable, setUnreadable] = useState<UnreadableAgent[]>([])
  // Asked once, when the component mounts. A failed answer leaves the list empty, so no warning
  // appears then.
  useEffect(() => {
    void settle(tarvio.listUnreadableAgents()).then((answer) => answer.ok && setUnreadable(answer.value))
  }, [])
  return unreadable.map(({ file, error }) => (
    <div key={file} className="unreadable-agent">
      <Note tone="warn">
        An agent is missing, because its file can't be read: {file} ({error}). Nothing changes that file. Once it is
        mended, the agent comes back when Tarvio starts again.
      </Note>
    </div>
  ))
}
