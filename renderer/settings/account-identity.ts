import { useHostedSignIn, useSessionStore } from '../stores.ts'

type AccountIdentity = { name: string | null; email: string | null; picture: string | null; initial: string }

/** Who is signed in, wherever the page shows it: the hosted sign-in knows a change first. */
export function useAccountIdentity(): AccountIdentity {
  const user = useHostedSignIn((state) => state.user)
  const account = useSessionStore((state) => state.staticInfo)
  const name = user?.fullName || user?.firstName || account?.name || null
  const email = user?.primaryEmailAddress?.emailAddress || account?.email || null
  const picture = user?.imageUrl || account?.pictureUrl || null
  const [initial = '?'] = (name ?? email ?? '').trim()
  return { name, email, picture, initial: initial.toUpperCase() }
}
