import type { TabMessage } from '../../state/session-tab.ts'

/** Which version of a user's message is shown, from 0, and how many there are. */
export function versionsOf({ branches = [], activeBranch = branches.length }: TabMessage) {
  const stored = branches.length
  return { shown: activeBranch, count: activeBranch < stored ? stored : stored + 1 }
}
