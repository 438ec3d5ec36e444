/** The files of the channels that an agent is a member of. What is refused is answered as the files say it. */
import type { ChannelFileBridge } from '../../../channels/index.ts'
import { contentOf, textOf } from '../../../engine/tools/argument-values.ts'
import { toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import { MAX_RESULT_LENGTH } from '../../runtime/run/tools/tool-execution.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

/** What is longer is cut off on its way to the model, which would take the beginning of a file for the whole. */
const MAX_SHOWN_BYTES = MAX_RESULT_LENGTH - 1_000

/** A file of the channel, or one inside a folder that is linked to it. */
type Target = { fileId: string } | { folderId: string; subPath: string }

export type ChannelFileToolDependencies = { channelFileBridge: ChannelFileBridge }

/**
 * Each tool builds its input from the params, asks the bridge, and turns the result into text. A
 * result that is not ok becomes a refusal with the error of the bridge, so that the model reads
 * the reason.
 */
export function createChannelFileTools({ channelFileBridge }: ChannelFileToolDependencies) {
  return {
    async list_channel_files(params, setting) {
      const result = await channelFileBridge.listFiles(memberOf(params, setting))
      if (!result.ok) return toolRefusal(result.error)
      // Without this an empty channel would be answered with a bare heading, "0 channel file(s):".
      if (result.files.length === 0) return '(no channel files)'
      const lines = result.files.map(
        ({ name, id, mode, size }, index) => `[${index + 1}] ${name} — id: ${id}, mode: ${mode}, size: ${size}B`,
      )
      return [`${result.files.length} channel file(s):`, ...lines].join('\n')
    },

    async read_channel_file(params, setting) {
      const target = readTarget(params)
      // A string is the complaint of readTarget, so the bridge is not asked at all when the target
      // is unclear.
      if (typeof target === 'string') return toolRefusal(target)
      const { maxBytes } = params
      // Without a number this is false, and spreading false adds no property: the bridge then gets
      // no maxBytes and decides by itself. A larger wish is lowered to MAX_SHOWN_BYTES, which
      // leaves 1,000 characters of the result length for the line about truncation.
      const limit = typeof maxBytes === 'number' && { maxBytes: Math.min(maxBytes, MAX_SHOWN_BYTES) }
      const input = { ...memberOf(params, setting), ...limit }
      // readTarget returns exactly one of the two shapes, so the presence of fileId decides which
      // method of the bridge fits.
      const result = await ('fileId' in target
        ? channelFileBridge.readFile({ ...input, ...target })
        : channelFileBridge.readFolderEntry({ ...input, ...target }))
      if (!result.ok) return toolRefusal(result.error)
      const { content, truncated, size } = result
      // The size counts bytes of the whole file, the length counts characters of the returned
      // part. For "Tulips" with maxBytes 3 the head says 6B and 3 chars. Text that was not cut
      // goes out without any head.
      return truncated
        ? `(truncated — file is ${size}B, returning first ${content.length} chars)\n---\n${content}`
        : content
    },

    async write_channel_file(params, setting) {
      const target = readTarget(params)
      if (typeof target === 'string') return toolRefusal(target)
      const input = { ...memberOf(params, setting), content: contentOf(params['content']) }
      // An entry of a linked folder has no id of its own to report, so this branch answers with
      // its absolute path, and the other one with name and id.
      if ('folderId' in target) {
        const result = await channelFileBridge.writeFolderEntry({ ...input, ...target })
        return result.ok ? `Wrote ${result.size}B to ${result.absPath}. End your turn.` : toolRefusal(result.error)
      }
      const result = await channelFileBridge.writeFile({ ...input, ...target })
      if (!result.ok) return toolRefusal(result.error)
      const { id, name, size } = result.file
      return `Wrote ${size}B to ${name} (id: ${id}). End your turn.`
    },

    async list_channel_folder(params, setting) {
      const subPath = textOf(params['subPath'])
      const folder = { ...memberOf(params, setting), folderId: textOf(params['folderId']), subPath }
      const result = await channelFileBridge.listFolderEntries(folder)
      if (!result.ok) return toolRefusal(result.error)
      const { entries, truncated, totalCount } = result
      const lines = entries.map(({ name, isDirectory, size }) =>
        isDirectory ? `[dir] ${name}` : `      ${name} — ${size}B`,
      )
      // An empty subPath makes this an empty string, so a listing of the root names no place.
      const place = subPath && ` (subPath: ${subPath})`
      const rest = truncated ? ` (truncated — total ${totalCount})` : ''
      // The count is that of the entries shown; when the list was cut, the total stands beside it.
      // No entries join to an empty string, which gives way to "(empty)".
      return `${entries.length} entrie(s)${place}${rest}:\n${lines.join('\n') || '(empty)'}`
    },

    async attach_channel_file(params, setting) {
      const file = { ...memberOf(params, setting), name: textOf(params['name']), content: contentOf(params['content']) }
      const result = await channelFileBridge.attachFile(file)
      if (!result.ok) return toolRefusal(result.error)
      const { name, id, size } = result.file
      return `Attached "${name}" to channel (id: ${id}, size: ${size}B).`
    },

    async unlink_channel_file(params, setting) {
      const file = { ...memberOf(params, setting), fileId: textOf(params['fileId']) }
      const result = await channelFileBridge.unlinkFile(file)
      if (!result.ok) return toolRefusal(result.error)
      // Taken from the result, as the file can no longer be looked up by then. The mode tells
      // whether an upload or a link was removed.
      const { name, id, mode } = result.file
      return `Unlinked "${name}" (id: ${id}, mode: ${mode}).`
    },
  } satisfies AgentToolExecutors
}

/**
 * The agent id comes from the running agent and not from the params, so the model cannot name
 * another agent to act for. Whether that agent is a member is decided behind the bridge, which
 * answers with a refusal if not.
 */
function memberOf({ channelId }: Record<string, unknown>, { parts }: ToolSetting) {
  return { agentId: parts.agent.config.id, channelId: textOf(channelId) }
}

/** A text says what is wrong with it. */
function readTarget(params: Record<string, unknown>): Target | string {
  // Only folderId together with subPath counts as a folder entry. With fileId "f" and folderId "d"
  // but no subPath, the result is the file "f", and the folder is ignored. With folderId alone,
  // the last line asks for a proper target.
  const [fileId, folderId, subPath] = [textOf(params['fileId']), textOf(params['folderId']), textOf(params['subPath'])]
  const isFolderEntry = folderId !== '' && subPath !== ''
  if (fileId && isFolderEntry) return 'Pass either fileId OR folderId + subPath, not both.'
  if (isFolderEntry) return { folderId, subPath }
  return fileId ? { fileId } : 'Pass fileId (uploaded/linked-file) OR folderId + subPath (linked-folder entry).'
}
