/** Says that Tarvio has put a skill where it is. One without the marker may be the user's own work, and stays as it is. */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'

const MARKER = '.tarvio-version'
const INSTALLER = 'tarvio'

export type SkillVersion = { version: string; source: string }

/** `installedAt` is 0 where it is not known. null for a folder without a readable marker. */
export function readSkillVersionMarker(
  folder: string,
): { version: string; isOurs: boolean; installedAt: number } | null {
  const file = readJsonFile(join(folder, MARKER))
  if (!file.ok || !isRecord(file.value)) return null
  const { version, installedBy, installedAt } = file.value
  return {
    version: isText(version) ? version : '',
    isOurs: installedBy === INSTALLER,
    installedAt: (isText(installedAt) && Date.parse(installedAt)) || 0,
  }
}

export function writeSkillVersionMarker(folder: string, { version, source }: SkillVersion, now: number): void {
  const marker = { version, source, installedBy: INSTALLER, installedAt: new Date(now).toISOString() }
  const path = join(folder, MARKER)
  rmSync(path, { recursive: true, force: true }) // a skill may bring a link of that name, to any file of the user
  writeFileSync(path, `${JSON.stringify(marker, null, 2)}\n`)
}
