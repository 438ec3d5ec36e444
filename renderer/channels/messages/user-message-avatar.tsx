/*
 * Draws the user's avatar, preferring the signed-in name to the given one even where that name is
 * an empty string.
 */
import { Avatar } from '../../kit/index.ts'
import { useHostedSignIn } from '../../stores.ts'

/** The user's picture from the hosted sign-in, else a letter. */
export function UserMessageAvatar({ fallbackName }: { fallbackName: string }) {
  const user = useHostedSignIn((state) => state.user)
  return (
    <Avatar
      of="user"
      size={24}
      initials={fallbackInitial(user?.firstName || fallbackName)}
      picture={user?.imageUrl}
      alt={user?.fullName || fallbackName}
    />
  )
}

export function fallbackInitial(name: string): string {
  // Takes a whole code point, so an emoji isn't cut in half; a blank name gives "?".
  const [first = '?'] = name.trim()
  return first.toUpperCase()
}
