/*
 * Lets a tracer write to a temporary directory and reads back the lines it leaves. The first test
 * covers a whole run with a child span, and the removal of old files when the tracer is made; the
 * second makes writing impossible and expects log lines in place of an exception.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { AgentTracer } from './agent-tracer.ts'
import { recordFlushEvent, recordToolCallEvent, recordVerificationEvent } from './trace-span.ts'

const root = mkdtempSync(join(tmpdir(), 'tarvio-traces-'))
after(() => rmSync(root, { recursive: true }))

test('each run leaves a line with what happened in it, work below it one of its own; old days are removed', () => {
  const logsDir = join(root, 'logs')
  mkdirSync(logsDir)
  const names = ['latest', ...[1, 2, 3, 9].map((day) => `2025-01-0${day}`)].map((day) => `traces-${day}.jsonl`)
  for (const name of names) writeFileSync(join(logsDir, name), '')
  // Files dated more than seven days back go. The limit is 2 January, 10:00, and a file counts
  // from midnight of its day, so that of the 2nd goes and that of the 3rd stays. 'latest' is no
  // date and is left alone.
  let now = Date.parse('2025-01-09T10:00Z')
  // Any line in the log fails the test.
  const tracer = new AgentTracer({ logsDir, now: () => now++, log: assert.fail })
  assert.deepEqual(readdirSync(logsDir), ['traces-2025-01-03.jsonl', 'traces-2025-01-09.jsonl', 'traces-latest.jsonl'])

  const run = tracer.startRun('mia', 'Mia', 'gpt-4o')
  recordToolCallEvent(run, 'read', 12.6, true)
  recordVerificationEvent(run, 1, 'passed')
  const flush = run.createChildSpan('pre_compaction_flush')
  recordFlushEvent(flush, 2)
  flush.end('ERROR')
  // The list is neither text, number nor boolean, so it must be missing from the attributes below.
  run.setAttributes({ 'tarvio.run.success': true, list: [1] })
  run.end('OK')
  // Only the first end counts: no third line, and the status stays OK.
  run.end('ERROR')

  // A span is written when it ends, so the child comes before its parent.
  const [child, parent, ...rest] = readFileSync(join(logsDir, 'traces-2025-01-09.jsonl'), 'utf8').trimEnd().split('\n')
  assert.deepEqual(rest, [])
  const { startTime, endTime, durationMs, ...line } = JSON.parse(parent!)
  assert.equal(endTime - startTime, durationMs)
  // 16 random bytes for the trace and 8 for the span make 32 + 16 = 48 hex digits.
  assert.match(line.traceId + line.spanId, /^[0-9a-f]{48}$/)
  assert.deepEqual(line, {
    traceId: run.traceId,
    spanId: run.spanId,
    name: 'agent_run',
    attributes: {
      'gen_ai.system': 'openai',
      'gen_ai.operation.name': 'chat',
      'gen_ai.request.model': 'gpt-4o',
      'tarvio.agent.name': 'Mia',
      'tarvio.agent.id': 'mia',
      'tarvio.adapter.type': 'openai_inprocess',
      'tarvio.run.success': true,
    },
    events: [
      {
        name: 'tool_call',
        time: startTime + 1,
        attributes: { 'tool.name': 'read', 'tool.success': true, 'tool.duration_ms': 13 },
      },
      {
        name: 'verification',
        time: startTime + 2,
        attributes: { 'verification.attempt': 1, 'verification.status': 'passed' },
      },
    ],
    status: 'OK',
  })
  assert.partialDeepStrictEqual(JSON.parse(child!), { traceId: run.traceId, parentSpanId: run.spanId, status: 'ERROR' })
})

test('a trace that cannot be written is a line in the log', () => {
  // A plain file where the directory should be makes mkdirSync throw.
  writeFileSync(join(root, 'file'), '')
  const log: string[] = []
  const tracer = new AgentTracer({ logsDir: join(root, 'file'), now: Date.now, log: (line) => log.push(line) })
  tracer.startRun('mia', 'Mia', 'gpt-4o', 'claude_local').end('OK')
  // The first line in the log comes from the cleanup in the constructor, which fails for the same
  // reason; the second is about the run.
  assert.match(log[1]!, /^the trace of agent_run was not written: /)
})
