/** The orbs that are installed in the overlay, and the four that are at hand. */
import type { InstalledOrb, OrbActions, OrbInstallation, OrbSlot, OrbState } from '../session-store-types.ts'
import type { SessionAccess } from './changes.ts'

/**
 * Keeps the installed orbs and the quick slots in the session store. Each action hands setState a
 * function of the current state and builds new arrays and objects instead of changing the old
 * ones. Orbs are matched by manifest.id, and the slots hold only those ids, so uninstalling has to
 * clear the id from the slots and from activeOrbPanel as well. Opening and closing a panel write
 * both activeOrbPanel and the panelOpen mark of every orb.
 */
const ORB_SLOTS: readonly OrbSlot[] = ['slot1', 'slot2', 'slot3', 'slot4']

export const INITIAL_ORBS: OrbState = {
  installedOrbs: [],
  orbQuickSlots: { slot1: null, slot2: null, slot3: null, slot4: null },
  orbQuestions: [],
}

export function createOrbActions({ setState }: SessionAccess): OrbActions {
  const changeOrb = (orbId: string, change: (orb: InstalledOrb) => Partial<InstalledOrb>) =>
    setState(({ installedOrbs }) => ({
      installedOrbs: installedOrbs.map((orb) => (orb.manifest.id === orbId ? { ...orb, ...change(orb) } : orb)),
    }))
  // At most the orb with this id ends up open, as the mark is rewritten on all of them; null
  // matches none and closes all.
  const showPanelOf = (orbs: InstalledOrb[], orbId: string | null) =>
    orbs.map((orb) => ({ ...orb, panelOpen: orb.manifest.id === orbId }))

  return {
    installOrb(orb) {
      setState(({ installedOrbs, orbQuickSlots }) => {
        // Only a first installation takes a slot. Installing a known orb again must not bring it
        // back into a slot that the user has cleared.
        const isKnown = installedOrbs.some(({ manifest }) => manifest.id === orb.manifest.id)
        return {
          installedOrbs: upsertOrb(installedOrbs, orb),
          orbQuickSlots: isKnown ? orbQuickSlots : withOrb(orbQuickSlots, orb.manifest.id),
        }
      })
    },
    uninstallOrb(orbId) {
      setState(({ installedOrbs, orbQuickSlots, activeOrbPanel }) => ({
        installedOrbs: installedOrbs.filter(({ manifest }) => manifest.id !== orbId),
        orbQuickSlots: mapSlots(orbQuickSlots, (held) => (held === orbId ? null : held)),
        activeOrbPanel: activeOrbPanel === orbId ? null : activeOrbPanel,
      }))
    },
    toggleOrb: (orbId) => changeOrb(orbId, ({ enabled }) => ({ enabled: !enabled })),
    updateOrbSetting(orbId, key, value) {
      changeOrb(orbId, ({ settingValues }) => ({ settingValues: { ...settingValues, [key]: value } }))
    },
    openOrbPanel(orbId) {
      setState(({ installedOrbs }) => ({
        browserPanelOpen: false,
        browserPanelAgentId: null,
        browserPanelAgentName: null,
        orbManagerOpen: true,
        activeOrbPanel: orbId,
        installedOrbs: showPanelOf(installedOrbs, orbId),
      }))
    },
    closeOrbPanel() {
      setState(({ installedOrbs }) => ({ activeOrbPanel: null, installedOrbs: showPanelOf(installedOrbs, null) }))
    },
    assignOrbToSlot(orbId) {
      setState(({ orbQuickSlots }) => ({ orbQuickSlots: withOrb(orbQuickSlots, orbId) }))
    },
    removeOrbFromSlot(slot) {
      setState(({ orbQuickSlots }) => ({ orbQuickSlots: { ...orbQuickSlots, [slot]: null } }))
    },
    // Both values are read from the old slots, so neither is lost: with 'a' in slot1 and null in
    // slot2, 'a' moves to slot2 and slot1 becomes empty.
    swapOrbSlots(slot, other) {
      setState(({ orbQuickSlots: slots }) => ({
        orbQuickSlots: { ...slots, [slot]: slots[other], [other]: slots[slot] },
      }))
    },
  }
}

/** A new orb comes first. */
function upsertOrb(orbs: InstalledOrb[], orb: OrbInstallation): InstalledOrb[] {
  const at = orbs.findIndex(({ manifest }) => manifest.id === orb.manifest.id)
  // For a new orb `at` is -1, orbs[-1] is undefined and the defaults apply; a known one keeps its
  // settings and open panel unless the installation brings its own.
  const settings = { settingValues: orbs[at]?.settingValues ?? {}, panelOpen: orbs[at]?.panelOpen ?? false }
  const installed = { ...settings, ...orb }
  return at < 0 ? [installed, ...orbs] : orbs.with(at, installed)
}

/** Nothing changes when the orb has a slot already or none is free. */
function withOrb(slots: OrbState['orbQuickSlots'], orbId: string): OrbState['orbQuickSlots'] {
  // Slots are tried in the order of ORB_SLOTS: with slot1 and slot3 taken, a new orb goes to
  // slot2.
  const free = ORB_SLOTS.find((slot) => slots[slot] === null)
  return !free || ORB_SLOTS.some((slot) => slots[slot] === orbId) ? slots : { ...slots, [free]: orbId }
}

function mapSlots(slots: OrbState['orbQuickSlots'], change: (orbId: string | null) => string | null) {
  return Object.fromEntries(ORB_SLOTS.map((slot) => [slot, change(slots[slot])])) as OrbState['orbQuickSlots']
}
