/** Finds out which of its contacts can help an agent best. */
import { cosineSimilarity, EmbeddingModelMissing, type EmbedText } from '../../../memory/index.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { TeamDirectory } from './team-directory.ts'

const MAX_MATCHES = 3
const EXPERIENCE_WEIGHT = 0.1
/**
 * Twice what experience can add at most, so a busy agent ranks below an equally fitting free one
 * however many runs it has completed.
 */
const BUSY_PENALTY = 0.2

export type TeammateMatch = { name: string; specialty: string; score: number; available: boolean }

type Dependencies = { team: TeamDirectory; embedText: EmbedText | undefined }

export class TeammateSearch {
  readonly #dependencies: Dependencies
  /** By agent. Most profiles never change. */
  readonly #profiles = new Map<string, { text: string; vector: Promise<number[]> }>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Ranks by meaning where texts can be embedded. Without an embedder, or when its model is
   * missing, the first three contacts are returned in the directory's order with score 0; other
   * errors reach the caller.
   */
  async findBestTeammate(agentId: string, need: string): Promise<TeammateMatch[]> {
    const { team, embedText } = this.#dependencies
    const candidates = team.listScopedAgentsFor(agentId)
    if (candidates.length === 0) return []
    try {
      // The inner await lets the catch below see a failure inside #rank as well.
      if (embedText) return await this.#rank(candidates, await embedText(need), embedText)
    } catch (error) {
      if (!(error instanceof EmbeddingModelMissing)) throw error
    }
    return candidates.slice(0, MAX_MATCHES).map((config) => describe(config, 0))
  }

  async #rank(candidates: AgentConfig[], need: number[], embedText: EmbedText): Promise<TeammateMatch[]> {
    // At least 1, so that a team without any completed run does not divide by zero.
    const mostRuns = Math.max(1, ...candidates.map(({ completedRunCount = 0 }) => completedRunCount))
    const matches = await Promise.all(
      candidates.map(async (config) => {
        const likeness = cosineSimilarity(need, await this.#embedProfile(config, embedText))
        // Measured against the most experienced candidate: 5 runs where the most is 20 add 0.025.
        const experience = (EXPERIENCE_WEIGHT * (config.completedRunCount ?? 0)) / mostRuns
        return describe(config, likeness + experience - (isBusy(config) ? BUSY_PENALTY : 0))
      }),
    )
    return matches.sort((one, other) => other.score - one.score).slice(0, MAX_MATCHES)
  }

  #embedProfile({ id, name, role, goal = '', specialty }: AgentConfig, embedText: EmbedText): Promise<number[]> {
    const text = [name, role, goal, specialty || role].join('. ')
    const known = this.#profiles.get(id)
    // A changed name, role, goal or specialty changes the text, and the profile is embedded anew.
    if (known?.text === text) return known.vector
    const vector = embedText(text)
    // The promise is stored before it settles, so searches at the same time share one call. A
    // failed one is dropped to be tried again next time, while the caller still receives the
    // rejection.
    vector.catch(() => this.#profiles.delete(id))
    this.#profiles.set(id, { text, vector })
    return vector
  }
}

function describe(config: AgentConfig, score: number): TeammateMatch {
  const { name, specialty, role } = config
  // Three decimals, so 0.73456 becomes 0.735. #rank sorts by these rounded scores.
  return { name, specialty: specialty || role, score: Math.round(score * 1000) / 1000, available: !isBusy(config) }
}

function isBusy({ status }: AgentConfig): boolean {
  // Busy agents are marked down and shown as unavailable, but not left out.
  return status === 'running' || status === 'paused'
}
