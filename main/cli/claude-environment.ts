/** For root, Claude Code refuses to work without asking unless it is told that it cannot do harm outside. */
export function claudeEnvironment(): NodeJS.ProcessEnv {
  return process.getuid?.() === 0 ? { IS_SANDBOX: '1' } : {}
}

/**
 * For a session with which nobody goes on. It would keep each prompt, and each picture of the user's screen, and it would be what
 * `claude --continue` goes on with.
 */
export const WITHOUT_HISTORY = { CLAUDE_CODE_SKIP_PROMPT_HISTORY: '1' }
