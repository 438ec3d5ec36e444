/*
 * Lets agents list, read, write, attach and unlink the files of a channel, and reach into folders
 * that are linked to it. Each method is wrapped by `asMember`, which demands the ids and settles
 * in whose name the call runs. The file bridge then does the work and answers. Reading and writing
 * take either a file or a folder entry, and choose the bridge call by which of the two the
 * parameters describe.
 */
import { USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { type BridgeAnswer, bridgeMethod, type Parameters, refuse } from '../../local-bridge/bridge-method.ts'
import type { ChannelFileBridge } from '../files/channel-file-bridge.ts'

/** Who is no member of the channel is refused by the files themselves; but there, the user is a member everywhere. */
const NOBODY = ''

type Member = { agentId: string; channelId: string }
/** A file of the channel, or one inside a folder that is linked to it. */
type Target = { fileId: string } | { folderId: string; subPath: string }

export type ChannelFileMethodDependencies = { channelFileBridge: ChannelFileBridge }

export function createChannelFileMethods({ channelFileBridge }: ChannelFileMethodDependencies) {
  return {
    agent_list_channel_files: asMember([], (member) => channelFileBridge.listFiles(member)),

    agent_read_channel_file: asMember([], (member, params) => {
      const target = readTarget(params)
      if (typeof target === 'string') return refuse(target)
      // The limit is passed on only if a number was sent. The check is for undefined, so that a
      // limit of 0 is not dropped.
      const maxBytes = params.number('max_bytes')
      const input = { ...member, ...(maxBytes !== undefined && { maxBytes }) }
      // The two kinds of target share no key, so the presence of `fileId` is enough to tell them
      // apart.
      return 'fileId' in target
        ? channelFileBridge.readFile({ ...input, ...target })
        : channelFileBridge.readFolderEntry({ ...input, ...target })
    }),

    agent_write_channel_file: asMember([], (member, params) => {
      // Asks whether there is a text at all and not whether it is empty: writing an empty text is
      // a valid way to empty a file.
      if (!params.isText('content')) return refuse('content is required (string).')
      const target = readTarget(params)
      if (typeof target === 'string') return refuse(target)
      const input = { ...member, content: params.text('content') }
      return 'fileId' in target
        ? channelFileBridge.writeFile({ ...input, ...target })
        : channelFileBridge.writeFolderEntry({ ...input, ...target })
    }),

    agent_list_channel_folder: asMember(['folder_id'], (member, params) =>
      channelFileBridge.listFolderEntries({
        ...member,
        folderId: params.text('folder_id'),
        subPath: params.text('sub_path'),
      }),
    ),

    agent_attach_channel_file: asMember([], (member, params) => {
      const name = params.text('name')
      if (!name) return refuse('name is required.')
      // As with writing, the content may be empty but has to be a text; the name, in contrast, may
      // not be empty.
      if (!params.isText('content')) return refuse('content is required (string).')
      return channelFileBridge.attachFile({ ...member, name, content: params.text('content') })
    }),

    agent_unlink_channel_file: asMember(['file_id'], (member, params) =>
      channelFileBridge.unlinkFile({ ...member, fileId: params.text('file_id') }),
    ),
  }
}

/**
 * Wraps a method so that `run` gets a checked member. `required` names further texts that must not
 * be empty; what else a method needs it checks itself, with its own message.
 */
function asMember(
  required: string[],
  run: (member: Member, params: Parameters) => BridgeAnswer | Promise<BridgeAnswer>,
) {
  const names = ['agent_id', 'channel_id', ...required]
  // Only the first of the required names gets into the message, which is enough while callers pass
  // at most one. For `folder_id` it reads "agent_id, channel_id, and folder_id are required."
  const missing = required.length > 0 ? `agent_id, channel_id, and ${required[0]}` : 'agent_id and channel_id'
  return bridgeMethod((params) => {
    if (names.some((name) => !params.text(name))) return refuse(`${missing} are required.`)
    const agentId = params.text('agent_id')
    // The id is exchanged here, before the bridge sees it, so that no file method can pass on a
    // caller's claim to be the user.
    return run({ agentId: agentId === USER_MEMBER_ID ? NOBODY : agentId, channelId: params.text('channel_id') }, params)
  })
}

/** A text says what is wrong with it. */
function readTarget(params: Parameters): Target | string {
  const [fileId, folderId, subPath] = [params.text('file_id'), params.text('folder_id'), params.text('sub_path')]
  // A folder counts only together with a path in it. With `file_id` and a lone `folder_id` the
  // file is taken; a lone `folder_id` gets the message that asks for a target.
  const isFolderEntry = folderId !== '' && subPath !== ''
  if (fileId && isFolderEntry) return 'Pass either file_id OR folder_id + sub_path, not both.'
  if (isFolderEntry) return { folderId, subPath }
  return fileId ? { fileId } : 'Pass file_id OR folder_id + sub_path.'
}
