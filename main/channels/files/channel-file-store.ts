/** Which files belong to the channels. The files themselves are the bridge's business. */
import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import type { ChannelFile } from '../../../window-bridge/channel-files.ts'
import type { DatabaseFile } from '../../database-file.ts'

/**
 * The aliases must match the fields of `ChannelFile`, because `#files` casts the rows without
 * checking them. A new column has to be added here and in `#create`.
 */
const FILE = `id, channel_id AS channelId, parent_file_id AS parentFileId, mode, name, ext, size,
  modified_at AS modifiedAt, blob_path AS blobPath, link_path AS linkPath, created_at AS createdAt,
  created_by AS createdBy`

/**
 * What a caller provides; the id, the parent and the creation time are set in `#create`.
 */
type NewFile = Pick<ChannelFile, 'channelId' | 'name' | 'ext' | 'size' | 'modifiedAt' | 'createdBy'>
type NewLink = NewFile & { mode: 'linked-file' | 'linked-folder'; linkPath: string }

type Dependencies = { file: DatabaseFile; now: () => number }

export class ChannelFileStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * The name is stored as given and not made unique, unlike that of a link. A caller that needs it
   * free has to ask `requireFreeName` first.
   */
  createUploadedChannelFile(file: NewFile & { blobPath: string }): ChannelFile {
    return this.#create({ ...file, mode: 'uploaded', linkPath: null })
  }

  /** Under another name where that is taken: nobody chooses how a file on the disk is called here. */
  createLinkedChannelFile(file: NewLink): ChannelFile {
    return this.#create({ ...file, name: this.#findFreeName(file), blobPath: null })
  }

  /** For a new file. Throws what to tell the member. */
  requireFreeName(channelId: string, name: string): void {
    if (this.#hasName(channelId, name)) throw new Error(`There is already a "${name}" in this channel.`)
  }

  /** The oldest first. Without a parent those that lie in none. */
  listChannelFiles(channelId: string, parentFileId: string | null = null): ChannelFile[] {
    // `IS` also matches NULL, where `=` would find no row for a null parent. The rowid settles the
    // order of files created in the same millisecond.
    return this.#files(
      'WHERE channel_id = ? AND parent_file_id IS ? ORDER BY created_at, rowid',
      channelId,
      parentFileId,
    )
  }

  getChannelFile(fileId: string): ChannelFile | null {
    return this.#files('WHERE id = ?', fileId)[0] ?? null
  }

  /** Null when it is gone. */
  noteWritten(fileId: string, { size, modifiedAt }: Pick<ChannelFile, 'size' | 'modifiedAt'>): ChannelFile | null {
    this.#dependencies.file.use((db) =>
      db.prepare('UPDATE channel_files SET size = ?, modified_at = ? WHERE id = ?').run(size, modifiedAt, fileId),
    )
    return this.getChannelFile(fileId)
  }

  /** Answers whether it was there. */
  deleteChannelFile(fileId: string): boolean {
    const { changes } = this.#dependencies.file.use((db) =>
      db.prepare('DELETE FROM channel_files WHERE id = ?').run(fileId),
    )
    return changes > 0
  }

  /**
   * Counts up from 2 until no file in the channel has the name: with "plan.txt" and "plan (2).txt"
   * taken it gives "plan (3).txt". A folder's name is kept whole, so "v1.2" becomes "v1.2 (2)" and
   * not "v1 (2).2".
   */
  #findFreeName({ channelId, name, mode }: NewLink): string {
    const extension = mode === 'linked-file' ? extname(name) : ''
    // Cutting by length also works without an extension, where `slice(0, -0)` would give an empty
    // stem.
    const stem = name.slice(0, name.length - extension.length)
    let free = name
    for (let number = 2; this.#hasName(channelId, free); number++) free = `${stem} (${number})${extension}`
    return free
  }

  /**
   * Only files without a parent count, so a name used under a parent doesn't block one here.
   */
  #hasName(channelId: string, name: string): boolean {
    return this.#files('WHERE channel_id = ? AND parent_file_id IS NULL AND name = ?', channelId, name).length > 0
  }

  #create(file: NewFile & Pick<ChannelFile, 'mode' | 'blobPath' | 'linkPath'>): ChannelFile {
    const created = { ...file, id: randomUUID(), parentFileId: null, createdAt: this.#dependencies.now() }
    // Taken apart so that the eleven values can be passed in exactly the order of the columns in
    // the INSERT.
    const { id, channelId, mode, name, ext, size, modifiedAt, blobPath, linkPath, createdAt, createdBy } = created
    this.#dependencies.file.use((db) =>
      db
        .prepare(
          `INSERT INTO channel_files
             (id, channel_id, mode, name, ext, size, modified_at, blob_path, link_path, created_at, created_by)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(id, channelId, mode, name, ext, size, modifiedAt, blobPath, linkPath, createdAt, createdBy),
    )
    // Built from the input, not read back from the table.
    return created
  }

  /**
   * `condition` becomes part of the SQL itself, so it must be fixed text from this class. Anything
   * from a caller belongs in `values`, which are bound to the question marks.
   */
  #files(condition: string, ...values: (string | null)[]): ChannelFile[] {
    const rows = this.#dependencies.file.use((db) =>
      db.prepare(`SELECT ${FILE} FROM channel_files ${condition}`).all(...values),
    )
    return rows.map((row) => ({ ...row }) as ChannelFile)
  }
}
