/** What the runs of an agent keep in its folder. It is no work of the agent, and whoever replaces it may destroy the agent. */
export const HIDDEN_ROOT_FILES: ReadonlySet<string> = new Set([
  '.dream-counter',
  '.distill-cursor',
  '.distill-fruitless',
  '.distill-lock',
  '.lock',
  'last-run.txt',
  'idempotency.json',
  'claude-session.json',
  'gemini-session.json',
  'codex-session.json',
  'run-state.json',
  'run-queue.json',
  'run-ledger.jsonl',
  'task-ledger.json',
  'dream-log.jsonl',
  'browser-state.json',
  'browser-recordings',
  'transcript.jsonl',
  'transcripts',
  'config.json',
  'playbook.json',
])

/** Some file systems take "Config.json" for the same file. */
export const isHiddenFile = (name: string) => HIDDEN_ROOT_FILES.has(name.toLowerCase())
