/** What the window remembers of the chart over restarts. Storage that fails or holds nonsense reads as empty. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { Worlds } from './chart-view.ts'

const ACTIVE_ORG = 'tarvio-active-org-v1'
const SELECTED_DIVISION = 'tarvio-selected-division-v1'
const WORLDS = 'tarvio-department-meta-v2'

export type ChartStorage = ReturnType<typeof createChartStorage>

/**
 * The storage is fetched anew within each `try`, because merely reaching for it can throw where
 * the browser forbids it.
 */
export function createChartStorage(getStorage: () => Storage) {
  const read = (key: string) => {
    try {
      // An empty text counts as nothing stored.
      return getStorage().getItem(key) || null
    } catch {
      return null
    }
  }
  // null removes the entry, so that a cleared choice does not come back after a restart.
  const write = (key: string, value: string | null) => {
    try {
      if (value === null) getStorage().removeItem(key)
      else getStorage().setItem(key, value)
    } catch {
      // It is full, or the browser allows none.
    }
  }
  return {
    readActiveOrgId: () => read(ACTIVE_ORG),
    writeActiveOrgId: (orgId: string | null) => write(ACTIVE_ORG, orgId),
    readSelectedDivisionId: () => read(SELECTED_DIVISION),
    writeSelectedDivisionId: (divisionId: string | null) => write(SELECTED_DIVISION, divisionId),
    readWorlds: () => parseWorlds(read(WORLDS)),
    writeWorlds: (worlds: Worlds) => write(WORLDS, JSON.stringify(worlds)),
  }
}

/**
 * Missing text is parsed as an empty object, and broken JSON ends in the catch.
 */
function parseWorlds(text: string | null): Worlds {
  try {
    const stored: unknown = JSON.parse(text ?? '{}')
    const entries = Object.entries(isRecord(stored) ? stored : {})
    // Entries are judged one by one: of two, where one lacks a text as `roomletWorldId`, the other
    // is kept.
    return Object.fromEntries(entries.filter(([, entry]) => isRecord(entry) && isText(entry.roomletWorldId))) as Worlds
  } catch {
    return {}
  }
}
