import type { TraceSource } from '../../../window-bridge/automation-traces.ts'

/** The first kind with words that occur in the text counts. */
const SIGNS: [kind: string, sign: RegExp][] = [
  ['stale_target', /stale|detached|no longer attached|context lost/],
  ['file_picker', /choose files?|open file|save as|upload file|file picker|select a file|\bbrowse\b/],
  ['download_prompt', /download|save file|allow multiple downloads|keep|discard/],
  [
    'permission_prompt',
    /permission|not authorized|access denied|privacy|screen recording|accessibility|camera|microphone/,
  ],
  ['auth_wall', /sign in|log in|login|auth|verify|2fa|two-factor|password|one-time code|otp/],
  ['modal_blocking', /dialog|modal|sheet|alert|popup|confirmation/],
  ['target_unavailable', /not found|missing|unavailable|hidden|disabled|no such|could not locate/],
]

/** Names what went wrong in a step that an error has ended. */
export function classifyCuaFailure(text: string | undefined, source: TraceSource = 'control_screen') {
  if (!text) return undefined
  const words = text.toLowerCase()
  const kind = SIGNS.find(([, sign]) => sign.test(words))?.[0]
  return kind ?? (source === 'control_browser' ? 'tool_error' : 'unknown')
}
