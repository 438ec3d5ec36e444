/** The organisation chart as its files tell it. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { type JsonFile, readJsonFile } from '../../files/read-json-file.ts'

export type OrganisationChart = {
  /** Null before there is any chart. */
  orgIds: string[] | null
  divisions: Division[]
  agents: AgentPlacement[]
}
export type Division = { id: string; name: string; orgId: string }
type AgentPlacement = { id: string; orgId: string; divisionId: string }

/** Throws where a file cannot be read: with a part of the chart, agents would miss their channels for good. */
export function readOrganisationChart(root: string): OrganisationChart {
  const organisations = readJson(join(root, 'org', 'orgs.json'))
  return {
    orgIds: organisations === undefined ? null : records(organisations, ['id', 'name']).map(({ id }) => id),
    divisions: readDivisions(root),
    agents: readAgents(join(root, 'agents')),
  }
}

export function readDivisions(root: string): Division[] {
  return records(readJson(join(root, 'org', 'divisions.json')), ['id', 'name', 'orgId'])
}

function readAgents(folder: string): AgentPlacement[] {
  const configs = foldersIn(folder).map((name) => {
    const path = join(folder, name, 'config.json')
    const file = readJsonFile(path)
    // A damaged agent is not loaded either, and must not keep the others out of their channels for ever.
    return !file.ok && file.reason === 'unreadable' && file.isDamaged ? undefined : contentOf(file, path)
  })
  return records(configs, ['id', 'orgId', 'divisionId', 'departmentId'])
}

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? [entry.name] : []))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

/** Undefined for a file that is not there. */
const readJson = (path: string): unknown => contentOf(readJsonFile(path), path)

function contentOf(file: JsonFile, path: string): unknown {
  if (file.ok) return file.value
  if (file.reason === 'missing') return undefined
  throw new Error(`${path}: ${file.error}`)
}

/** Those elements of a list that have all of the texts. */
function records<Field extends string>(list: unknown, fields: Field[]): Record<Field, string>[] {
  if (!Array.isArray(list)) return []
  return list.filter((item) => isRecord(item) && fields.every((field) => isText(item[field])))
}
