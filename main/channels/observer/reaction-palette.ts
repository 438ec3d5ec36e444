/** What an agent may react with when a model chooses. The heart has two characters. */
export const CHANNEL_REACTION_PALETTE: readonly string[] = ['👍', '❤️', '👀', '✅', '❌', '🤔', '🎉']
