/** What an app that was killed must not leave: damaged files, and processes that still run. */
import { cpSync, existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../window-bridge/result.ts'
import { listFiles, namesIn } from './list-files.ts'

const FOLDERS = ['.config/Tarvio', '.tarvio']
/** Not the app's files. */
const OF_BROWSER = 'chromium'
/** Has the name of a record, and holds whatever the panel of an orb has stored. */
const TEXT_OF_ORB = /orb-storage\/[^/]+$/

/** What is wrong with the app's files. Looks at copies, so the app finds all as it left it. */
export function findDamage(home: string): string[] {
  return FOLDERS.flatMap((folder) => findDamagedFiles(join(home, folder)))
}

function findDamagedFiles(folder: string): string[] {
  if (!existsSync(folder)) return []
  const copy = mkdtempSync(join(tmpdir(), 'tarvio-copy-'))
  const isOwn = (path: string) => !path.endsWith('.sock') && relative(folder, path) !== OF_BROWSER
  try {
    cpSync(folder, copy, { recursive: true, filter: isOwn })
    return listFiles(copy).flatMap((path) => {
      const fault = findFault(join(copy, path))
      return fault ? `damaged: ${path}: ${fault}` : []
    })
  } finally {
    rmSync(copy, { recursive: true })
  }
}

function findFault(path: string): string | null {
  if (/\.(db|sqlite)$/.test(path)) return findDatabaseFault(path)
  if (path.endsWith('.json') && !TEXT_OF_ORB.test(path)) return findJsonFault(path)
  return path.includes('.damaged-') ? 'the app could not read it' : null
}

function findDatabaseFault(path: string): string | null {
  const db = new DatabaseSync(path)
  try {
    const faults = [...db.prepare('PRAGMA integrity_check').all(), ...db.prepare('PRAGMA foreign_key_check').all()]
    const indexes = db.prepare("SELECT name FROM sqlite_schema WHERE sql LIKE 'CREATE VIRTUAL TABLE%fts5%'").all()
    // With rank 1, the index is compared with the table that it indexes.
    for (const { name } of indexes) db.exec(`INSERT INTO ${name} (${name}, rank) VALUES ('integrity-check', 1)`)
    return faults.length === 1 && faults[0]!['integrity_check'] === 'ok' ? null : JSON.stringify(faults)
  } catch (error) {
    return errorMessage(error)
  } finally {
    db.close()
  }
}

function findJsonFault(path: string): string | null {
  try {
    JSON.parse(readFileSync(path, 'utf8'))
    return null
  } catch (error) {
    return errorMessage(error)
  }
}

/** Mistakes that nobody has caught; the app goes on after them. */
export function findUncaughtErrors(log: string): string[] {
  return log.match(/\[app\] (uncaughtException|unhandledRejection).*\n.*/g) ?? []
}

/** The processes that work with this folder and still run when the time is up. Only Linux tells; elsewhere there are none. */
export async function findProcessesAfter(milliseconds: number, folder: string): Promise<string[]> {
  const deadline = Date.now() + milliseconds
  while (true) {
    const running = listProcesses(folder)
    if (running.length === 0 || Date.now() > deadline) return running.map(({ command }) => command)
    await wait(20)
  }
}

/** The ids of the app's own processes, without those of its browser. */
export function findOwnProcesses(home: string): number[] {
  return listProcesses(home).flatMap(({ pid, command }) => (/chrom/i.test(command) ? [] : pid))
}

/** The id of the one whose command holds the text. */
export function findProcess(home: string, text: string): number | undefined {
  return listProcesses(home).find(({ command }) => command.includes(text) && !command.includes('--type='))?.pid
}

/** It may be their home folder, or they work in it. */
function listProcesses(used: string): { pid: number; command: string }[] {
  return namesIn('/proc')
    .filter(Number)
    .flatMap((name) => {
      const folder = join('/proc', name)
      try {
        const command = readFileSync(join(folder, 'cmdline'), 'utf8').replaceAll('\0', ' ').trim()
        const environment = readFileSync(join(folder, 'environ'), 'utf8').split('\0')
        // The browser's child processes write their commands over their environment; code of agents gets hardly any.
        const isOfFolder =
          environment.includes(`HOME=${used}`) ||
          command.includes(used) ||
          readlinkSync(join(folder, 'cwd')).startsWith(used)
        return command && isOfFolder ? { pid: Number(name), command } : []
      } catch {
        return [] // it has ended meanwhile, or belongs to somebody else
      }
    })
}
