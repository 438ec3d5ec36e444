/** For root, Claude Code refuses to work without asking unless it is told that it cannot do harm outside. */
export function claudeEnvironment(): NodeJS.ProcessEnv {
  return process.getuid?.() === 0 ? { IS_SANDBOX: '1' } : {}
}

/** For a session on the user's desktop: it would keep each picture of the screen, and be what `claude --continue` goes on with. */
export const WITHOUT_HISTORY = { CLAUDE_CODE_SKIP_PROMPT_HISTORY: '1' }
