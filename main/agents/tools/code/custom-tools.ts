/**
 * The tools that agents have written for themselves. Their code never runs in the app's own process: a loop without an end would
 * stop the app, and at its next start again.
 */
import { realpathSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { requireRegularFile } from '../../../files/regular-file.ts'
import {
  type AgentTool,
  type AgentToolResult,
  toolErrorResult,
  toolTextResult,
} from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { CustomTools } from '../agent-tool-list.ts'
import { describeEnd, type NodeProcesses, RUN_CODE, SANDBOX_FLAGS } from './node-process.ts'
import { readToolHeader } from './tool-file.ts'
import { readToolParameters } from './tool-parameters.ts'

/** Its code has two seconds of it. */
const LOOK_TIMEOUT_MS = 30_000
const MAX_FILE_BYTES = 1_048_576
const PROCESSES_AT_ONCE = 4
const ENDING = '.js'

export type LoadedCode = { isFunction: boolean; error?: string }

/** A file as it was when its code was last loaded. `description` is null when that gave no tool. */
type SeenFile = { name: string; path: string; version: string; description: string | null; parameters: object }

export class AgentCustomTools implements CustomTools {
  readonly #processes: NodeProcesses
  /** By the agent's workspace. */
  readonly #seen = new Map<string, SeenFile[]>()

  constructor(processes: NodeProcesses) {
    this.#processes = processes
  }

  list(setting: ToolSetting): AgentTool[] {
    const seen = this.#seen.get(setting.workspaceDir) ?? []
    return seen.flatMap(({ name, path, description, parameters }) =>
      description === null
        ? []
        : [
            {
              name,
              label: labelOf(name),
              description,
              parameters,
              execute: (_toolCallId, params) => this.#call(path, params, setting),
            },
          ],
    )
  }

  async refresh(setting: ToolSetting): Promise<void> {
    const folder = locateCustomTools(setting)
    const names = await readdir(folder).catch(() => [])
    const files = names.filter((name) => name.endsWith(ENDING)).map((name) => join(folder, name))
    const known = this.#seen.get(setting.workspaceDir) ?? []
    const seen: SeenFile[] = []
    for (let start = 0; start < files.length; start += PROCESSES_AT_ONCE) {
      const some = files.slice(start, start + PROCESSES_AT_ONCE)
      seen.push(
        ...(await Promise.all(some.map((path) => this.#look(path, known, setting)))).filter((file) => file !== null),
      )
    }
    this.#seen.set(setting.workspaceDir, seen)
  }

  /** Finds out whether it is a tool. */
  async load(path: string, text: string, setting: ToolSetting): Promise<LoadedCode> {
    const answer = await this.#run({ kind: 'look', path, text }, setting, LOOK_TIMEOUT_MS)
    if (answer.end !== 'answered') return { isFunction: false, error: describeEnd(answer) }
    const { isFunction, error, crash = error } = answer.message
    return { isFunction: isFunction === true, ...(crash !== undefined && { error: String(crash) }) }
  }

  /** null for what is no file, or is gone by now. */
  async #look(path: string, known: SeenFile[], setting: ToolSetting): Promise<SeenFile | null> {
    try {
      const { mtimeMs, ctimeMs, size, ino } = await requireRegularFile(path)
      const version = [mtimeMs, ctimeMs, size, ino].join()
      const earlier = known.find((file) => file.path === path && file.version === version)
      if (earlier) return earlier
      const name = path.slice(locateCustomTools(setting).length + 1, -ENDING.length)
      const text = await readToolFile(path)
      const { isFunction } = await this.load(path, text, setting)
      const { description = `Custom tool: ${name}`, params } = readToolHeader(text)
      const parameters = readToolParameters(params)
      return { name, path, version, description: isFunction ? description : null, parameters }
    } catch {
      return null
    }
  }

  async #call(path: string, args: object, setting: ToolSetting): Promise<AgentToolResult> {
    try {
      const answer = await this.#run({ kind: 'call', path, text: await readToolFile(path), args }, setting)
      if (answer.end !== 'answered') throw new Error(describeEnd(answer))
      const { result, error, crash = error } = answer.message
      if (crash !== undefined) throw new Error(String(crash))
      return toolTextResult(String(result) || '(no return value)')
    } catch (error) {
      return toolErrorResult(`Custom tool error: ${errorMessage(error)}`)
    }
  }

  #run(request: object, setting: ToolSetting, timeoutMs?: number) {
    const folders = [setting.workspaceDir, setting.currentCwd]
    const reachable = new Set(folders.flatMap((folder) => [folder, realpathSync(folder)]))
    return this.#processes.run({
      script: RUN_CODE,
      flags: [
        ...SANDBOX_FLAGS,
        ...[...reachable].flatMap((folder) => [`--allow-fs-read=${folder}`, `--allow-fs-write=${folder}`]),
      ],
      request,
      folder: setting.workspaceDir,
      timeoutMs,
      signal: setting.run.signal,
    })
  }
}

export function locateCustomTools({ workspaceDir }: ToolSetting): string {
  return join(workspaceDir, 'tools')
}

export async function readToolFile(path: string): Promise<string> {
  const { size } = await requireRegularFile(path)
  if (size > MAX_FILE_BYTES) throw new Error('The file is larger than 1 MB')
  return readFile(path, 'utf8')
}

function labelOf(name: string): string {
  const parts = name.split('-')
  return parts.map((part) => part.charAt(0).toUpperCase() + part.slice(1)).join(' ')
}
