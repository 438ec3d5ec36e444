import { appendFileSync, mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildContinuityMemorySection, buildResearchMemorySection } from '../main/memory/agents/index.ts'
import { type Figure, timeInTurns } from './figure.ts'

const MEGABYTE = 1_000_000
const ROUNDS = 30

/** Before there is a ledger, an agent's prompt tells of earlier runs from the transcript, which is never shortened. */
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  try {
    const long = createAgent(join(folder, 'long'), 1_000 * MEGABYTE)
    const short = createAgent(join(folder, 'short'), MEGABYTE)
    const buildSections = (agentDir: string) => {
      buildContinuityMemorySection(agentDir, 'Go on')
      buildResearchMemorySection(agentDir, 'Go on')
    }
    const [measured, yardstickMeasured] = await timeInTurns(
      ROUNDS,
      () => buildSections(long),
      () => buildSections(short),
    )
    return [
      {
        figure: "an agent's memory sections from a transcript of 1 GB",
        measured: measured!,
        yardstick: 'from one of 1 MB',
        yardstickMeasured: yardstickMeasured!,
      },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** All but the end of the transcript is a hole in the file, which takes as long to read as text. */
function createAgent(agentDir: string, size: number): string {
  mkdirSync(agentDir)
  const path = join(agentDir, 'transcript.jsonl')
  const line = { timestamp: 1, role: 'assistant', content: `Read https://a.example/1. ${'All is well. '.repeat(20)}` }
  const end = `\n${JSON.stringify(line)}`.repeat(3_000)
  writeFileSync(path, '')
  truncateSync(path, size - end.length)
  appendFileSync(path, end)
  return agentDir
}
