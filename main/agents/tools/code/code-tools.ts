/** Lets agents write code: tools that they keep, code that runs once, and queries on a database of their own. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { markCut } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'
import { isAgentToolName } from '../tool-table.ts'
import { type AgentCustomTools, locateCustomTools, readToolFile } from './custom-tools.ts'
import { describeEnd, type NodeProcesses, RUN_CODE, RUN_QUERY, SANDBOX_FLAGS } from './node-process.ts'
import { formatToolFile, readToolHeader } from './tool-file.ts'

const MAX_NAME_LENGTH = 64
const USUAL_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 120_000
const QUERY_TIMEOUT_MS = 30_000
const MAX_ROWS_LENGTH = 5_120
const MAX_HEAP_MB = 256

type Dependencies = { processes: NodeProcesses; customTools: AgentCustomTools }

export function createCodeTools({ processes, customTools }: Dependencies) {
  return {
    create_tool: tellingFailures(async (params, setting) => {
      const name = cleanName(params['name'])
      if (name.length < 2) return refuseName()
      if (name.length > MAX_NAME_LENGTH) return toolErrorResult('Tool name must have at most 64 characters')
      const path = locateTool(name, setting)
      const text = formatToolFile({
        name,
        description: textOf(params['description']),
        params: textOf(params['params']),
        code: textOf(params['code']),
      })
      // Looked at before it is written: a tool of this name may stand there, and work.
      const { isFunction, error } = await customTools.load(path, text, setting)
      if (error !== undefined) return toolErrorResult(`Tool code has a syntax error: ${error}`)
      if (!isFunction) {
        return toolErrorResult(
          'Code did not export a function. Make sure the code body works inside: module.exports = async function(args) { ... }',
        )
      }
      writeFileAtomically(path, text)
      await setting.tools.refresh()
      return isOffered(name, setting)
        ? `Tool "${name}" created at tools/${name}.js and available now.`
        : refuseToOffer(name)
    }),

    refine_tool: tellingFailures(async (params, setting) => {
      const name = cleanName(params['name'])
      if (name.length < 2) return refuseName()
      const path = locateTool(name, setting)
      if (!existsSync(path)) return toolErrorResult(`Tool "${name}" not found. Use create_tool first.`)
      const { description = name, params: kept } = readToolHeader(await readToolFile(path))
      const text = formatToolFile({ name, description, params: kept, code: textOf(params['code']) })
      const { isFunction, error } = await customTools.load(path, text, setting)
      if (error !== undefined) return toolErrorResult(`Updated code has a syntax error: ${error}`)
      if (!isFunction) return toolErrorResult('Updated code did not export a function.')
      writeFileAtomically(path, text)
      await setting.tools.refresh()
      return isOffered(name, setting) ? `Tool "${name}" refined and available now.` : refuseToOffer(name)
    }),

    execute_code: tellingFailures(async ({ code, timeout }, setting) => {
      const timeoutMs = Math.min(Number(timeout) || USUAL_TIMEOUT_MS, MAX_TIMEOUT_MS)
      const answer = await processes.run({
        script: RUN_CODE,
        flags: [...SANDBOX_FLAGS, `--max-old-space-size=${MAX_HEAP_MB}`],
        request: { kind: 'code', code: textOf(code) },
        folder: setting.workspaceDir,
        timeoutMs: Math.max(timeoutMs, 0),
        signal: setting.run.signal,
      })
      if (answer.end === 'timed-out') return toolErrorResult('Code execution timed out')
      if (answer.end === 'exited') return toolErrorResult(`Worker exited with code ${answer.code}`)
      if (answer.end === 'crashed') return toolErrorResult(`Worker error: ${answer.error}`)
      return describeCodeRun(answer.message)
    }),

    db_query: tellingFailures(async ({ sql }, { parts, run }) => {
      const { agentDir } = parts.agent
      const answer = await processes.run({
        script: RUN_QUERY,
        request: { path: join(agentDir, 'agent.db'), sql: textOf(sql).trim(), maxLength: MAX_ROWS_LENGTH },
        folder: agentDir,
        timeoutMs: QUERY_TIMEOUT_MS,
        signal: run.signal,
      })
      if (answer.end === 'timed-out') return toolErrorResult('The query was stopped after 30 seconds')
      if (answer.end !== 'answered') return toolErrorResult(describeEnd(answer))
      const { result, error } = answer.message
      return error === undefined ? markCut(String(result), MAX_ROWS_LENGTH) : toolErrorResult(String(error))
    }),
  } satisfies AgentToolExecutors
}

function describeCodeRun({ logs, result, error, crash }: Record<string, unknown>): ToolAnswer {
  if (crash !== undefined) return toolErrorResult(`Worker error: ${crash}`)
  const printed = Array.isArray(logs) ? logs.map((line) => `${line}\n`).join('') : ''
  if (error !== undefined) return toolErrorResult(`${printed}Error: ${error}`)
  return `${printed}${result || '(no return value)'}`
}

function cleanName(name: unknown): string {
  return textOf(name).replace(/[^a-z0-9-]/g, '')
}

function refuseName() {
  return toolErrorResult('Tool name must be at least 2 characters and only contain a-z, 0-9, hyphens')
}

/** Not where another tool has the name, nor where there are too many. */
function isOffered(name: string, { tools }: ToolSetting): boolean {
  return tools.list.some((tool) => tool.name === name && !isAgentToolName(name))
}

function refuseToOffer(name: string) {
  return toolErrorResult(
    `Tool "${name}" is saved at tools/${name}.js but not available: another tool has its name, or you have too many tools.`,
  )
}

function locateTool(name: string, setting: ToolSetting): string {
  return join(locateCustomTools(setting), `${name}.js`)
}
