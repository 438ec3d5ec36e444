/** What Codex and Gemini print as errors although all is well, also before a real one. */
const NOTICES =
  /^(?:warning: .*|YOLO mode is enabled\. All tool calls will be automatically approved\.|Loaded cached credentials\.|.*\/manage-gemini-cli.*|Ripgrep is not available\..*|MCP issues detected\..*)$/i

export function withoutNotices(errorText: string): string {
  const lines = errorText.split(/\r?\n/).filter((line) => line.trim() && !NOTICES.test(line.trim()))
  return lines.join('\n').trim()
}
