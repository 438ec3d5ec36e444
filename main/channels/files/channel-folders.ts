import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isFileName } from '../../files/is-file-name.ts'

type Dependencies = {
  /** The folder that holds one folder for each channel of the mounted account. */
  locateRoot: () => string
  log: (message: string) => void
}

/** Where the files lie that were uploaded into channels. */
export class ChannelFolders {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  locateFolder(channelId: string): string {
    if (!isFileName(channelId)) throw new Error(`"${channelId}" names no channel`)
    return join(this.#dependencies.locateRoot(), channelId)
  }

  /** For a channel that is gone. Nobody waits for it. */
  async removeFolder(channelId: string): Promise<void> {
    try {
      await rm(this.locateFolder(channelId), { recursive: true, force: true })
    } catch (error) {
      this.#dependencies.log(`[channel-files] the files of a deleted channel stay: ${errorMessage(error)}`)
    }
  }
}
