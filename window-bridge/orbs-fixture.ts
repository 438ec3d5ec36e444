/*
 * Supplies a complete orb manifest in which a caller replaces just the fields it cares about.
 */
import type { OrbManifest } from './orbs.ts'

/**
 * The given fields are spread last and win. Nested objects are replaced whole, not merged: a new
 * panel must bring its own file.
 */
export function createOrbManifest(fields: Partial<OrbManifest> = {}): OrbManifest {
  return {
    id: 'notes',
    name: 'Notes',
    version: '1.0.0',
    description: 'Keeps notes',
    author: 'User',
    icon: 'icon.svg',
    category: 'productivity',
    panel: { file: 'panel.html' },
    tools: [],
    settings: { fields: [] },
    permissions: {},
    ...fields,
  }
}
