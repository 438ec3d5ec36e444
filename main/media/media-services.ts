/** Pictures, speech, transcripts and films, with whichever key the user has connected. Nobody records here what it has cost. */
import { setTimeout as wait } from 'node:timers/promises'
import type { ProviderManager } from '../providers/provider-manager.ts'
import { Films } from './films.ts'
import { Images } from './images.ts'
import { MediaFiles } from './media-files.ts'
import { MediaCalls } from './media-request.ts'
import { type MediaClock, MediaWork } from './media-work.ts'
import { SpeechSynthesis } from './speech.ts'
import { TextJudgements } from './text-judgements.ts'
import { Transcription } from './transcription.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'listProviders'>
  homeFolder: string
  /**
   * A function, because another account may be signed in while the services live on.
   */
  userDataRoot: () => string
  isPicked?: ((path: string) => boolean) | undefined
  fetch: typeof fetch
  clock?: MediaClock
}

/**
 * Derived from the function, so a service added to its result is open to media-tools.ts without
 * another change.
 */
export type MediaServices = ReturnType<typeof createMediaServices>

/**
 * `calls` and `files` come first because MediaWork is built from them; the five makers share that
 * one `work`. A clock that is given replaces `now` and `wait` together.
 */
export function createMediaServices({ clock = { now: Date.now, wait }, ...dependencies }: Dependencies) {
  // This `wait` serves the pauses between the tries of a download.
  const calls = new MediaCalls(dependencies.fetch, clock.wait)
  const files = new MediaFiles({ ...dependencies, now: clock.now })
  const work = new MediaWork({ ...dependencies, calls, files, clock })
  return {
    images: new Images(work),
    speech: new SpeechSynthesis(work),
    transcription: new Transcription(work),
    textJudgements: new TextJudgements(work),
    films: new Films(work),
    files,
    /** Whether somebody can do it now. */
    canMake: (kind: Parameters<MediaWork['find']>[0]) => work.find(kind) !== null,
  }
}
