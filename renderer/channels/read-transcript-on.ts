import type { AgentTranscriptLine, TranscriptFilter } from '../../window-bridge/agent-data.ts'

/**
 * An agent's transcript, of which these lines are known already: the very same where nothing was added, since it is asked for
 * again and again.
 */
export async function readTranscriptOn(
  agentId: string,
  filter: TranscriptFilter,
  known: AgentTranscriptLine[],
): Promise<AgentTranscriptLine[]> {
  const ask = (from: number) => tarvio.getAgentTranscript(agentId, { ...filter, from })
  const last = known.at(-1)
  if (!last) {
    const lines = await ask(0)
    return lines.length > 0 ? lines : known
  }
  // With the last one that is known, which tells whether this is still the same transcript.
  const [first, ...added] = await ask(known.length - 1)
  if (first?.timestamp !== last.timestamp || first?.content !== last.content) return ask(0)
  return added.length > 0 ? [...known, ...added] : known
}
