/*
 * Describes to the model the tools with which an agent lists, reads, overwrites, attaches and
 * unlinks channel files; it is plain data without behaviour. The keys are the same as those of the
 * object that createChannelFileTools returns, where the calls are carried out, so a tool must be
 * added or renamed in both. Parameter schemas that several tools take alike are constants shared
 * between the entries. The closing "satisfies" checks the shape and still keeps the literal tool
 * names in the type.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

const channelId = { type: 'string', description: 'Channel id; you must be a member' }
const fileId = { type: 'string', description: 'Id of an uploaded or linked file' }
/**
 * Neither this nor fileId stands in the required lists of reading and writing: such a list cannot
 * express "one or the other". readTarget checks the choice when the tool is called.
 */
const folderId = { type: 'string', description: 'Id of a linked folder, together with subPath' }
/**
 * For reading and writing only, where an entry must be named. list_channel_folder has its own
 * wording, because there a missing path means the root.
 */
const subPath = {
  type: 'string',
  description: 'Path inside the linked folder, with forward slashes. Required with folderId.',
}

/**
 * A required list names just what a call cannot do without in any form. What depends on other
 * parameters is told in the descriptions, and answered with a refusal at the call.
 */
export const CHANNEL_FILE_TOOL_DEFINITIONS = {
  list_channel_files: {
    description:
      'List the files of a channel, with id, name, size and mode. Do so before you ask about a file that the user mentioned: it is usually in the file panel already. Channel files are never put into your prompt by themselves.',
    parameters: { channelId },
    required: ['channelId'],
  },
  read_channel_file: {
    description:
      'Read an uploaded or linked file by fileId, or a file inside a linked folder by folderId and subPath. Returns up to 64 KB of UTF-8 text, or up to 1 MB with maxBytes, and says when the file is longer. Binary files are refused.',
    parameters: {
      channelId,
      fileId,
      folderId,
      subPath,
      maxBytes: { type: 'number', description: 'Most bytes to read (default 65536, at most 1048576)' },
    },
    required: ['channelId'],
  },
  write_channel_file: {
    description:
      'Overwrite the whole content of a channel file, by fileId, or by folderId and subPath. For a new file use attach_channel_file.',
    parameters: {
      channelId,
      fileId,
      folderId,
      subPath,
      content: { type: 'string', description: 'The complete new content' },
    },
    required: ['channelId', 'content'],
  },
  list_channel_folder: {
    description: 'List the entries of a linked folder, at most 5000. "node_modules" and ".git" are skipped.',
    parameters: {
      channelId,
      folderId: { type: 'string', description: 'Id of a linked folder' },
      subPath: {
        type: 'string',
        description: 'Folder inside it, with forward slashes. Without it, the root is listed.',
      },
    },
    required: ['channelId', 'folderId'],
  },
  attach_channel_file: {
    description:
      "Create a new text file in the channel, to publish a draft, a summary or another result for its members. Tarvio keeps it with its own data, not in the user's working folder. This is the only way for you to add files to a channel: linking files of the disk is reserved for the user.",
    parameters: {
      channelId,
      name: {
        type: 'string',
        description: 'Display name with extension, without "/" and ".."; more than 200 characters are cut',
      },
      content: { type: 'string', description: 'Plain UTF-8 text' },
    },
    required: ['channelId', 'name', 'content'],
  },
  unlink_channel_file: {
    description:
      "Remove a file from the channel. DESTRUCTIVE: the members lose access at once, and the content of an uploaded file is deleted. Of a linked file only the reference goes; the user's file stays.",
    parameters: { channelId, fileId: { type: 'string', description: 'Id of the file or linked folder' } },
    required: ['channelId', 'fileId'],
  },
} satisfies AgentToolDefinitions
