/** What the user likes in the marketplace, for each account. With a likes service it is shared, without a name. */
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LikeState } from '../../../window-bridge/likes.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isBoolean, isNumber, isRecord, recordOf } from '../../../window-bridge/shapes.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { JsonRecordFile } from '../../files/json-record-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/**
 * Keeps a map of likes and counts for the mounted account, in memory and in a file, and optionally
 * exchanges counts with a service. A toggle changes map and file at once and then tells the
 * service, whose answer may correct the count later. A pull at the start and every five minutes
 * brings the counts of all items the service names. Failures of network and file are logged and
 * leave the map usable. Without initLikes there is no service, but likes still work locally.
 */
const PULL_INTERVAL_MS = 300_000
const REQUEST_TIMEOUT_MS = 15_000
const MIN_INSTALL_ID_LENGTH = 16

type LikeMap = Map<string, LikeState>

type Dependencies = {
  homeFolder: string
  environment: NodeJS.ProcessEnv
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  fetch: typeof fetch
  now: () => number
  log: (message: string) => void
}

export class Likes {
  readonly #dependencies: Dependencies
  readonly #file: JsonRecordFile
  /** Of the account that is mounted; read at its first use. */
  #likes: LikeMap | undefined
  /**
   * Stays the same when the account changes, as its file lies in the home folder and not in that
   * of an account.
   */
  #installId: string | undefined
  /** The address of the likes service. */
  #endpoint = ''
  #pullTimer: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    const { accounts, log } = dependencies
    this.#dependencies = dependencies
    // The path is given as a function because it depends on the account, which may change during
    // the life of this object.
    this.#file = new JsonRecordFile({ locate: () => accounts.getAccountTarvioPath('likes.json'), log })
  }

  async initLikes(): Promise<void> {
    const installId = this.#getInstallId()
    this.#load()
    const address = this.#dependencies.environment.TARVIO_LIKES_URL
    if (address) this.#configureLikesEndpoint(address)
    this.#dependencies.log(`initialized (install id ${installId.slice(0, 8)}…)`)
  }

  getLikes(): Record<string, LikeState> {
    return Object.fromEntries(this.#load())
  }

  toggleLike(itemId: string): Pick<LikeState, 'liked' | 'count'> {
    const likes = this.#load()
    const before = likes.get(itemId) ?? { liked: false, count: 0 }
    const liked = !before.liked
    // The count is a guess until the service answers. An unknown item goes to 1 when liked and
    // back to 0; a liked one whose pulled count is 0 stays at 0 when the like is withdrawn, not
    // -1.
    const count = Math.max(0, before.count + (liked ? 1 : -1))
    this.#store(likes, itemId, { liked, count })
    // Not awaited, so the caller has its answer at once; #push catches its own errors, and the
    // local like stands even if the service never hears of it.
    if (this.#endpoint) void this.#push(likes, itemId, liked)
    return { liked, count }
  }

  /** The next look reads those of the account that is mounted then. */
  resetLikesForAccountProfile(): void {
    this.#likes = undefined
  }

  close(): void {
    // Ends the repeated pulls only; a request already under way runs on until its answer or its
    // timeout.
    clearInterval(this.#pullTimer)
  }

  // ---- the likes service

  #configureLikesEndpoint(address: string) {
    // The paths asked for begin with a slash, so a closing one is cut off. An address of mere
    // blanks ends up empty, which means local only.
    this.#endpoint = address.trim().replace(/\/$/, '')
    this.#dependencies.log(`endpoint configured: ${this.#endpoint || '(local-only)'}`)
    clearInterval(this.#pullTimer)
    if (!this.#endpoint) return
    void this.#pull()
    // The first interval ends after five minutes, hence the pull before it. With unref the timer
    // doesn't keep the process running.
    this.#pullTimer = setInterval(() => void this.#pull(), PULL_INTERVAL_MS).unref()
  }

  async #pull() {
    const { now, log } = this.#dependencies
    try {
      const answer = await this.#ask('/counts')
      const counts = Object.entries(isRecord(answer) && isRecord(answer.counts) ? answer.counts : {}).filter(isCount)
      // Loaded after the wait, so the counts go to the account that is mounted now, not to the one
      // at the time of asking.
      const likes = this.#load()
      for (const [itemId, count] of counts) {
        // The user's own like survives and only the count is replaced. Items that the answer
        // leaves out keep what they had.
        likes.set(itemId, { liked: likes.get(itemId)?.liked ?? false, count, updatedAt: now() })
      }
      this.#save(likes)
      log(`pulled ${counts.length} counts`)
    } catch (error) {
      log(`pull failed: ${errorMessage(error)}`)
    }
  }

  async #push(likes: LikeMap, itemId: string, liked: boolean) {
    try {
      const answer = await this.#ask('/toggle', { itemId, userId: this.#getInstallId(), liked })
      // An answer of another shape puts false or undefined here, which isCount refuses, and the
      // local count stays.
      const entry: [string, unknown] = [itemId, isRecord(answer) && answer.count]
      // Meanwhile another account may be mounted, or the user has changed their mind; that has an answer of its own.
      const isCurrent = this.#likes === likes && likes.get(itemId)?.liked === liked
      if (isCount(entry) && isCurrent) this.#store(likes, itemId, { liked, count: entry[1] })
    } catch (error) {
      this.#dependencies.log(`push failed for ${itemId}: ${errorMessage(error)}`)
    }
  }

  async #ask(path: string, body?: object): Promise<unknown> {
    const response = await this.#dependencies.fetch(`${this.#endpoint}${path}`, {
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      ...(body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
    })
    if (!response.ok) throw new Error(`${response.status}`)
    return response.json()
  }

  // ---- files

  #load(): LikeMap {
    // Entries of the wrong shape are left out one by one, so a damaged one doesn't cost the
    // others.
    this.#likes ??= new Map(Object.entries(this.#file.read()).filter(isLikeEntry))
    return this.#likes
  }

  #store(likes: LikeMap, itemId: string, state: Pick<LikeState, 'liked' | 'count'>) {
    likes.set(itemId, { ...state, updatedAt: this.#dependencies.now() })
    this.#save(likes)
  }

  #save(likes: LikeMap) {
    try {
      this.#file.update(Object.fromEntries(likes))
    } catch (error) {
      // The map already has the change, so it holds for this session even when it can't be
      // written.
      this.#dependencies.log(`save error: ${errorMessage(error)}`)
    }
  }

  /** Names this installation to the likes service, and nobody who uses it. */
  #getInstallId(): string {
    // Kept in memory too, so that an id that could not be written stays the same until the program
    // ends.
    this.#installId ??= this.#readInstallId() ?? this.#createInstallId()
    return this.#installId
  }

  #readInstallId(): string | null {
    try {
      const id = readFileSync(this.#installIdPath, 'utf8').trim()
      // A cut-off or empty file counts as none, and a new id of 32 characters takes its place.
      return id.length >= MIN_INSTALL_ID_LENGTH ? id : null
    } catch {
      return null
    }
  }

  #createInstallId(): string {
    const id = randomBytes(16).toString('hex')
    try {
      writeFileAtomically(this.#installIdPath, id)
    } catch (error) {
      this.#dependencies.log(`could not persist install id: ${errorMessage(error)}`)
    }
    return id
  }

  get #installIdPath() {
    return join(this.#dependencies.homeFolder, '.tarvio/install-id')
  }
}

const isLikeState = recordOf<LikeState>({ liked: isBoolean, count: isNumber, updatedAt: isNumber })

function isLikeEntry(entry: [string, unknown]): entry is [string, LikeState] {
  return isLikeState(entry[1])
}

function isCount(entry: [string, unknown]): entry is [string, number] {
  // Refuses -1, 2.5 and "3" alike, so that nothing from the service can put a broken count into
  // the file.
  return Number.isSafeInteger(entry[1]) && (entry[1] as number) >= 0
}
