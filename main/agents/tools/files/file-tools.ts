/** Plain access to the web, to the files of the agent's working folder and to a shell in it. */
import { readdir, stat } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { readAnswerStart, readStart } from '../../../answer-start.ts'
import type { ChannelFileBridge } from '../../../channels/index.ts'
import { resolveFolder } from '../../../cli/chat/resolve-folder.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import { contentOf, positiveNumberOf, textOf } from '../../../engine/tools/argument-values.ts'
import { keepWhole } from '../../../engine/tools/keep-whole.ts'
import { describeFetchFailure } from '../../../fetch-failure.ts'
import { binaryFileError } from '../../../files/binary-file.ts'
import { extractDocumentText, isDocument, readScannedPages } from '../../../files/document-text.ts'
import { findRealPath } from '../../../files/find-real-path.ts'
import { findWrittenName } from '../../../files/find-written-name.ts'
import { isPicture, readPicture } from '../../../files/read-picture.ts'
import { readTextChunks } from '../../../files/read-text-chunks.ts'
import { requireRegularFile, requireReplaceable } from '../../../files/regular-file.ts'
import { withMarkForExcel } from '../../../files/with-mark-for-excel.ts'
import { writeLargeFileAtomically } from '../../../files/write-file-atomically.ts'
import { needsBrowser, readableText } from '../../../model-text/readable-text.ts'
import { captureCommand } from '../../../programs/capture-command.ts'
import { tellingDoubt } from '../../../unanswered-act.ts'
import { maybeAutoLinkWrittenFile } from '../../runtime/auto-link-written-file.ts'
import { type AgentToolResult, toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'
import { toolFilter } from '../tool-filter.ts'
import { isNamedInside, isPathInside } from './path-inside.ts'
import { isDestructiveCommand, isRiskyCommand } from './risky-commands.ts'

/**
 * Both the cut in `readAnswerPart` and the note from `tellRest` use this length. The skip that the
 * note names is the right one only while the two agree.
 */
const MAX_ANSWER_LENGTH = 5_120
/** Most begin with more than that for the browser alone. */
const MAX_PAGE_LENGTH = 5_000_000
const IN_BROWSER = '[This page may show its text only in a browser. Read it there with browse_web.]'
const MAX_FILE_LENGTH = 10_240
export const ONLY_SENT_FILES = 'You may read only the files that the user has sent you, by their full paths.'
const ASK_FOR_TEXT = 'Use another of your tools, or ask the user for it as a text, CSV, Word or PDF file.'
/** Of an answer that was too long, or no text, a tool has told only the agent where it lies. */
const KEPT_ANSWER = /^tarvio-(?:file|text)-[\da-f-]{36}\.\w+$/
const USUAL_TIMEOUT_SECONDS = 30
const MAX_TIMEOUT_SECONDS = 120
const MAX_OUTPUT_BYTES = 524_288
const MAX_OUTPUT_LENGTH = 3_000
const MAX_ERROR_LENGTH = 1_500
const SHOWN_OF_COMMAND = 80

type Dependencies = {
  fetch: typeof fetch
  /** By the user, to an agent or from a phone. */
  wasSent: (path: string) => boolean
  channelFileBridge: Pick<ChannelFileBridge, 'autoLinkAgentFile'>
  environment: NodeJS.ProcessEnv
  platform: NodeJS.Platform
  log: (message: string) => void
}

export function createFileTools({ fetch, wasSent, environment, platform, ...dependencies }: Dependencies) {
  return {
    network_fetch: tellingFailures(async ({ url, method = 'GET', body, skip }, { run }) => {
      // An empty body counts as none, so neither a body nor a content type is sent with it.
      const sent = body ? { body: textOf(body), headers: { 'Content-Type': 'application/json' } } : {}
      const request = { method: textOf(method), ...sent }
      const response = await tellingDoubt((signal) => fetch(textOf(url), { ...request, signal }), {
        service: 'The service',
        method: request.method,
        signal: run.signal,
      })
      // With skip 5120 a GET gives the characters from 5120 on, and if more follow, the note names
      // 10240.
      const from = positiveNumberOf(skip, 0)
      const text = await readAnswerPart(response, from)
      return textOf(method) === 'GET' ? tellRest(text, MAX_ANSWER_LENGTH, from) : text // nothing is sent again for the rest
    }, describeFetchFailure),

    file_read: tellingFailures(async ({ path, skip }, setting) => {
      // The path is looked up as the agent wrote it, before any resolving. A sent file needs
      // neither the tool's permission nor a place in the working folder.
      const isSent = wasSent(textOf(path))
      if (!isSent && !toolFilter(setting.parts.agent.config.tools)('file_read')) {
        return toolErrorResult(ONLY_SENT_FILES)
      }
      const file = isSent ? textOf(path) : await resolveWithin('file_read', path, setting)
      if (!isPicture(file)) return readFilePart(file, skip, MAX_FILE_LENGTH, setting)
      return { content: [jpeg(await readPicture(file))] }
    }),

    file_write: tellingFailures(async ({ path, content }, setting) => {
      const file = await resolveWithin('file_write', path, setting)
      const text = withMarkForExcel(file, contentOf(content))
      // Comes before the write, so that a target which fails this check is left as it was.
      await requireReplaceable(file)
      await writeLargeFileAtomically(file, text)
      // Not awaited: the agent gets its answer without waiting for the linking.
      void maybeAutoLinkWrittenFile(setting.parts.agent.config.id, setting.run, file, dependencies)
      return `Written ${Buffer.byteLength(text)} bytes to ${path}`
    }),

    async execute_command(params, setting) {
      const command = textOf(params['command']).trim()
      // A missing timeout, 0 or a word that is no number becomes 30 seconds. A negative number
      // passes through here and is refused below, and 500 is brought down to 120 when the command
      // starts.
      const seconds = Number(params['timeout']) || USUAL_TIMEOUT_SECONDS
      if (!command) return toolErrorResult('No command provided')
      if (seconds < 0) return toolErrorResult('The timeout must not be negative')
      // Stands before the question to the user, so no approval can let such a command run.
      if (isDestructiveCommand(command)) {
        return toolErrorResult('Blocked: this command could destroy system files.')
      }
      // Null means that the command may run. A text is the reason why not, worded to complete the
      // sentence that begins with "Command".
      const refusal = isRiskyCommand(command) ? await requestApproval(command, setting) : null
      if (refusal) return toolErrorResult(`Command ${refusal}.`)
      const { output, errors, exitCode, failure } = await captureCommand(command, {
        folder: setting.currentCwd,
        environment,
        platform,
        timeoutMs: Math.min(seconds, MAX_TIMEOUT_SECONDS) * 1000,
        maxOutputBytes: MAX_OUTPUT_BYTES,
        signal: setting.run.signal,
      })
      // Some programs tell even their version as an error.
      if (exitCode === 0) return (await showStart(output || errors, MAX_OUTPUT_LENGTH)) || '(no output)'
      // Output and errors are shortened apart, to 3000 and 1500 characters, so that a long output
      // cannot push out the reason for the failure.
      const printed = await showStart(output, MAX_OUTPUT_LENGTH)
      const told = [failure, errors].filter(Boolean).join('\n')
      const error = (await showStart(told, MAX_ERROR_LENGTH)) || `The command failed with exit code ${exitCode}`
      // Test runs, compilers and `diff` say there what they have found.
      return toolErrorResult(printed ? `${error.trimEnd()}\nIts output:\n${printed}` : error)
    },
  } satisfies AgentToolExecutors
}

/**
 * Where a link leads out of the working folder, only the user lets the agent follow it, once for all that lies there. Who may run
 * commands could read it with one, and is asked for no more than that.
 */
async function resolveWithin(
  toolName: 'file_read' | 'file_write',
  path: unknown,
  setting: ToolSetting,
): Promise<string> {
  const { currentCwd, run } = setting
  // An empty path stands for the working folder itself. A relative one starts from there, and an
  // absolute one replaces it.
  const resolved = findWrittenName(resolve(currentCwd, resolveFolder(textOf(path) || '.', homedir())))
  // Only a file directly in the temporary folder counts, not one in a folder below. Writing to it
  // gets no exception and goes on to the checks that follow.
  const isKeptAnswer = dirname(resolved) === tmpdir() && KEPT_ANSWER.test(basename(resolved))
  if (isKeptAnswer && toolName === 'file_read') return resolved
  // Judged by the names first, so a path such as `../x` fails at once and the user is not asked.
  // What gets past this and fails the next check is named inside but leads out by a link.
  if (!isNamedInside(currentCwd, resolved)) throw new Error('Path traversal denied')
  if (isPathInside(currentCwd, resolved)) return resolved
  // From here on the real place is what is checked, shown to the user and returned, not the name
  // that led there.
  const place = findRealPath(resolved)
  // The place is tested as if a command read it, so a link to `/home/u/.ssh/config` still needs
  // the user's word, although the agent may run commands.
  if (toolName === 'file_read' && mayRunCommands(setting) && !isRiskyCommand(`cat ${place}`)) return place
  // Kept with the run and apart for each tool: leave to read behind a link is no leave to write
  // there.
  const allowed = run.placesBehindLinks[toolName]
  if (allowed.some((folder) => isPathInside(folder, place))) return place
  const linked = findLinked(resolved)
  const refusal = await setting.requestApproval({
    toolName,
    toolDescription: `${toolName === 'file_read' ? 'Read from' : 'Write to'} ${linked}, where a link in its folder leads`,
    parameters: { path: place },
  })
  if (refusal) throw new Error(`Following the link to ${linked} ${refusal}`)
  // Where the link leads is remembered, not the single file. If `data` leads to `/srv/data`, leave
  // given for `data/a.csv` also covers `data/b.csv`. A refusal never gets here, so the next try
  // asks again.
  allowed.push(linked)
  return place
}

function mayRunCommands({ parts }: ToolSetting): boolean {
  return toolFilter(parts.agent.config.tools)('execute_command')
}

/** Where the last link on the way leads. */
function findLinked(path: string): string {
  const parent = dirname(path)
  const place = findRealPath(path)
  // If the real path is just the real parent plus the same name, this last part is no link, and
  // the search goes up. With `/w/data` leading to `/srv/data`, `/w/data/a.csv` climbs once and
  // gives `/srv/data`. There must be a link on the way: at the root the parent is the root again,
  // and the search would not end.
  return place === join(findRealPath(parent), basename(path)) ? findLinked(parent) : place
}

/**
 * Only the description is shortened to 80 characters; the parameters carry the whole command.
 */
function requestApproval(command: string, setting: ToolSetting): Promise<string | null> {
  return setting.requestApproval({
    toolName: 'execute_command',
    toolDescription: `Run shell command: ${cutText(command, SHOWN_OF_COMMAND)}`,
    parameters: { command },
  })
}

/** Of what a command has printed. For the end of it, an agent would run the command again. */
async function showStart(text: string, length: number): Promise<string> {
  if (text.length <= length) return text
  const { note } = await keepWhole(text, MAX_OUTPUT_LENGTH)
  return `${markCut(text, length)}\n${note}`
}

async function readAnswerPart(response: Response, skip: number): Promise<string> {
  // An answer that names no content type is read as plain text, not as a page.
  const isPage = /html/i.test(response.headers.get('content-type') ?? '')
  if (!isPage) return readAnswerStart(response, MAX_ANSWER_LENGTH, skip)
  // Read from its beginning whatever the skip, as the skip counts characters of the readable text,
  // not of the markup.
  const page = await readAnswerStart(response, MAX_PAGE_LENGTH)
  // Some answers are called HTML but do not begin with a tag; they stay as they are.
  const text = /^\s*</.test(page) ? readableText(page) : page
  return needsBrowser(page, text) ? `${text}\n${IN_BROWSER}` : markCut(text.slice(skip), MAX_ANSWER_LENGTH)
}

export async function readFilePart(path: string, skip: unknown, length: number, setting: ToolSetting) {
  const from = positiveNumberOf(skip, 0)
  // Folders branch off first, as the check for a regular file comes next.
  if ((await stat(path)).isDirectory()) return listFolder(path, from, length)
  const { size } = await requireRegularFile(path)
  // Null means that this is no document, and an empty string that it is one without text, such as
  // a scan. The two must stay distinct, since null leads to plain reading and the empty string to
  // pictures of the pages.
  const document = isDocument(path) ? await extractDocumentText(path, from + length) : null
  if (document === '') return showScan(path)
  const chunks = document === null ? readTextChunks(path, { signal: setting.run.signal }) : [document]
  const text = await readStart(chunks, length, from)
  // A null character is taken as the sign of a binary file. Only the part just read is searched
  // for it.
  if (text.includes('\0')) throw binaryFileError(path, size, mayRunCommands(setting) ? undefined : ASK_FOR_TEXT)
  // The size on disk says nothing about how much text a document holds, so for documents the note
  // gives no total.
  return tellRest(text, length, from, document === null ? size : undefined)
}

async function showScan(path: string): Promise<AgentToolResult> {
  const { note, pages } = await readScannedPages(path)
  return { content: [{ type: 'text', text: note ?? '(no text extracted)' }, ...pages.map(jpeg)] }
}

/**
 * Only labels the data: it must already be a JPEG in base64.
 */
function jpeg(data: string) {
  return { type: 'image' as const, data, mimeType: 'image/jpeg' }
}

/** Who may not run commands would have to guess the names. */
async function listFolder(path: string, from: number, length: number): Promise<string> {
  const entries = await readdir(path, { withFileTypes: true })
  const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).join('\n')
  // The skip counts characters of the joined list, not entries, so a later part may begin in the
  // middle of a name.
  return tellRest(markCut(names.slice(from), length), length, from, names.length) || '(empty folder)'
}

/** Behind a text that was cut after `length` characters. */
export function tellRest(text: string, length: number, from: number, all?: number): string {
  // A text exactly as long as the limit counts as complete; only the mark of a cut makes it
  // longer. With length 10240, from 0 and 25000 in all, the note says skip 10240 of 25000.
  return text.length > length ? `${text}\nRead on with skip ${from + length}${all ? ` of ${all}` : ''}.` : text
}
