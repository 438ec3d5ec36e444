import type { BridgeTransport } from './bridge-transport.ts'

export type LocalClisBridge = ReturnType<typeof createLocalClisBridge>

export function createLocalClisBridge({ request }: BridgeTransport) {
  return {
    claudeCodeCheck: request('dori:claude-code-check', 0),
    claudeCodeAuth: request('dori:claude-code-auth', 0),
    claudeCodeStart: request('dori:claude-code-start', 6),
    claudeCodeSend: request('dori:claude-code-send', 2),
    claudeCodeStop: request('dori:claude-code-stop', 1),
    claudeDaemonStatus: request('dori:claude-daemon-status', 0),
    claudeDaemonSend: request('dori:claude-daemon-send', 3),
    codexDaemonStatus: request('dori:codex-daemon-status', 0),
    codexDaemonSend: request('dori:codex-daemon-send', 3),
    geminiDaemonStatus: request('dori:gemini-daemon-status', 0),
    geminiDaemonSend: request('dori:gemini-daemon-send', 3),
    geminiCheck: request('dori:gemini-check', 0),
    geminiAuth: request('dori:gemini-auth', 0),
    geminiMcpEnable: request('dori:gemini-mcp-enable', 0),
    geminiMcpVerify: request('dori:gemini-mcp-verify', 0),
    geminiMcpFallbackSnippet: request('dori:gemini-mcp-fallback-snippet', 0),
    geminiStart: request('dori:gemini-start', 5),
    geminiSend: request('dori:gemini-send', 3),
    geminiStop: request('dori:gemini-stop', 1),
    codexCheck: request('dori:codex-check', 0),
    codexAuth: request('dori:codex-auth', 0),
    codexStart: request('dori:codex-start', 5),
    codexSend: request('dori:codex-send', 3),
    codexStop: request('dori:codex-stop', 1),
    ollamaCheck: request('dori:ollama-check', 0),
    ollamaAuth: request('dori:ollama-auth', 0),
    ollamaCodeStart: request('dori:ollama-code-start', 6),
    ollamaCodeSend: request('dori:ollama-code-send', 2),
    ollamaCodeStop: request('dori:ollama-code-stop', 0),
  }
}
