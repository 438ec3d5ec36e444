/**
 * A CLI may outlive a sign-out, and what it does for one user is none of the next one's business. A server that began while
 * nobody was signed in belongs to the first account that it meets. The function throws when another account is signed in.
 */
export function noteAccount(readSignedInUserId: () => string | null): () => void {
  let owner = readSignedInUserId()
  return () => {
    const userId = readSignedInUserId()
    owner ??= userId
    if (userId !== owner) throw new Error("Tarvio's account has changed. Start this program again.")
  }
}
