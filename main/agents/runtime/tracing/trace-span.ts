/** What happened in a run or in a piece of its work. Attributes that are no text, number or boolean are left out. */
export interface TraceSpan {
  readonly traceId: string
  readonly spanId: string
  addEvent(name: string, attributes: TraceAttributes): void
  setAttributes(attributes: TraceAttributes): void
  /** Writes the span. What comes after that is ignored. */
  end(status: 'OK' | 'ERROR'): void
  createChildSpan(name: string): TraceSpan
}

export type TraceAttributes = Record<string, unknown>

/** For work that is not traced. */
export const NOOP_SPAN: TraceSpan = {
  traceId: '0'.repeat(32),
  spanId: '0'.repeat(16),
  addEvent() {},
  setAttributes() {},
  end() {},
  createChildSpan: () => NOOP_SPAN,
}

export function recordToolCallEvent(span: TraceSpan, toolName: string, durationMs: number, success: boolean): void {
  span.addEvent('tool_call', {
    'tool.name': toolName,
    'tool.success': success,
    'tool.duration_ms': Math.round(durationMs),
  })
}

export function recordToolRetryEvent(
  span: TraceSpan,
  toolName: string,
  attempt: number,
  maxAttempts: number,
  errorText: string,
): void {
  span.addEvent('tool_retry', {
    'tool.name': toolName,
    'tool.retry.attempt': attempt,
    'tool.retry.max': maxAttempts,
    'tool.retry.error': errorText,
  })
}

export function recordVerificationEvent(span: TraceSpan, attempt: number, status: string, reason?: string): void {
  span.addEvent('verification', {
    'verification.attempt': attempt,
    'verification.status': status,
    'verification.reason': reason || undefined,
  })
}

export function recordDreamEvent(span: TraceSpan, promoted: number, skipped: number): void {
  span.addEvent('dream', { 'dream.promoted': promoted, 'dream.skipped': skipped })
}

export function recordFlushEvent(span: TraceSpan, saved: number): void {
  span.addEvent('flush', { 'flush.saved': saved })
}
