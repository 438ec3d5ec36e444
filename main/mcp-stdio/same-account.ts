const ACCOUNT_CHANGED = "Tarvio's account has changed. Start this program again."

/**
 * A CLI may outlive a sign-out, and what it does for one user is none of the next one's business. A server that began while
 * nobody was signed in belongs to the first account that it meets. The function throws when another account is signed in.
 */
export function noteAccount(readSignedInUserId: () => string | null): () => void {
  let owner = readSignedInUserId()
  return () => {
    const userId = readSignedInUserId()
    owner ??= userId
    if (userId !== owner) throw new Error(ACCOUNT_CHANGED)
  }
}

/**
 * For servers that read an account's own files. The settings of Gemini name them also for those who start it in a terminal, and
 * there they stay when the account has left.
 */
export function requireNobodyElse(owner: string | undefined, readSignedInUserId: () => string | null): void {
  const userId = readSignedInUserId()
  if (owner && userId && userId !== owner) throw new Error(ACCOUNT_CHANGED)
}
