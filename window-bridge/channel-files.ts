/** Files that belong to a channel: copies that the app keeps, and links to files and folders of the user. */
import type { Result } from './result.ts'

export type ChannelFileMode = 'uploaded' | 'linked-file' | 'linked-folder'

export type ChannelFile = {
  id: string
  channelId: string
  parentFileId: string | null
  mode: ChannelFileMode
  name: string
  /** In lower case, with its dot. */
  ext: string | null
  size: number
  modifiedAt: number
  /** Of an uploaded file: the name of the copy in the channel's folder. */
  blobPath: string | null
  /** Of a linked one: where it really lies. */
  linkPath: string | null
  createdAt: number
  createdBy: string
}

/** Something has changed in a linked file, or in a linked folder. */
export type ChannelFileChange = {
  channelId: string
  fileId: string
  changedRealPath: string
  /** Inside a linked folder, with slashes; null for a linked file. */
  changedSubPath: string | null
  kind: 'add' | 'change' | 'unlink'
  /** Null for a file that is gone. */
  size: number | null
  modifiedAt: number | null
}

export type ChannelFileText = {
  content: string
  truncated: boolean
  size: number
  /** For the user, who gives it back with what is written. */
  version?: string
}

/** Refused as `changed` is what was made from another version than the file has now. Without a version, it takes its place. */
export type ChannelFileWritten<Value extends object = object> =
  ({ ok: true; version?: string } & Value) | { ok: false; error: string; reason?: 'changed' }

export type FolderEntry = { name: string; isDirectory: boolean; size: number; modifiedAt: number }
export type FolderListing = {
  entries: FolderEntry[]
  /** Of all names in the folder, also those that are not listed. */
  totalCount: number
  truncated: boolean
}

export type ChannelFileRequests = {
  'tarvio:channel-files-list': (channelId: string) => Result<{ files: ChannelFile[] }>
  'tarvio:channel-files-read': (channelId: string, fileId: string, maxBytes?: number) => Result<ChannelFileText>
  'tarvio:channel-files-write': (
    channelId: string,
    fileId: string,
    content: string,
    version?: string,
  ) => ChannelFileWritten<{ file: ChannelFile }>
  'tarvio:channel-files-attach': (channelId: string, name: string, content: string) => Result<{ file: ChannelFile }>
  'tarvio:channel-files-unlink': (channelId: string, fileId: string) => Result<{ file: ChannelFile }>
  /** The user must have picked the path a short while ago. */
  'tarvio:channel-files-link-file': (channelId: string, path: string, name?: string) => Result<{ file: ChannelFile }>
  'tarvio:channel-files-link-folder': (channelId: string, path: string, name?: string) => Result<{ file: ChannelFile }>
  'tarvio:channel-files-list-folder': (channelId: string, folderId: string, subPath?: string) => Result<FolderListing>
  'tarvio:channel-files-read-folder-entry': (
    channelId: string,
    folderId: string,
    subPath: string,
    maxBytes?: number,
  ) => Result<ChannelFileText>
  'tarvio:channel-files-write-folder-entry': (
    channelId: string,
    folderId: string,
    subPath: string,
    content: string,
    version?: string,
  ) => ChannelFileWritten<{ size: number; modifiedAt: number; absPath: string }>
  /** Holds for what is linked at that moment; a later subscription of the same page takes its place. */
  'tarvio:channel-files-subscribe': (channelId: string) => Result
  'tarvio:channel-files-unsubscribe': (channelId: string) => Result
}

export type ChannelFilePushes = {
  'tarvio:channel-files-changed': [change: ChannelFileChange]
}
