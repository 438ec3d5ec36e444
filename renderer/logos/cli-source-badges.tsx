/*
 * Draws a small badge for each of three coding CLIs, and mutes those that aren't among the given
 * sources. The badges are made once by `badge` when the module loads, and can be used singly as
 * well as in the row.
 */
import type { ComponentType } from 'react'
import { ClaudeLogoMark, GeminiLogoMark, type MarkProps, OpenAILogoMark } from './vendor-marks.tsx'
import './marks.css'

export const ClaudeBadge = badge(ClaudeLogoMark)
export const CodexBadge = badge(OpenAILogoMark)
export const GeminiBadge = badge(GeminiLogoMark)

/** Which coding CLIs have a skill in their folder. `sources` holds "claude", "codex" and "gemini". */
export function CliSourceBadges({ sources }: { sources: readonly string[] }) {
  return (
    <span className="cli-source-badges">
      <ClaudeBadge active={sources.includes('claude')} />
      <CodexBadge active={sources.includes('codex')} />
      <GeminiBadge active={sources.includes('gemini')} />
    </span>
  )
}

/**
 * Has to stay a function declaration: the constants above call it before this line is reached.
 */
function badge(Mark: ComponentType<MarkProps>) {
  return ({ size = 10, active = false }: { size?: number; active?: boolean }) => (
    <span className="cli-badge" data-active={active}>
      <Mark size={size} muted={!active} />
    </span>
  )
}
