import { useEffect, useState } from 'react'
import { Avatar, Button, icons, Note, OneLine } from '../../kit/index.ts'
import { signOut } from '../../sign-in/sign-out.ts'
import { useSessionStore } from '../../stores.ts'
import { useAccountIdentity } from '../account-identity.ts'

const ERROR_MS = 4_000

/** Who is signed in, and the way in or out. */
export function AccountHeader() {
  const { name, email, picture, initial } = useAccountIdentity()
  const [signingIn, setSigningIn] = useState(false)
  const [error, setError] = useState('')
  useEffect(() => {
    if (!error || /not configured/i.test(error)) return // it tells what is to be set up, which takes longer to read
    const timer = setTimeout(() => setError(''), ERROR_MS)
    return () => clearTimeout(timer)
  }, [error])
  const signIn = async () => {
    if (signingIn) return
    setSigningIn(true)
    setError('')
    const answer = await useSessionStore.getState().signInToTarvio()
    setSigningIn(false)
    if (!answer.success) setError(answer.error || 'Sign-in failed')
  }
  return (
    <div className="settings-card settings-profile">
      <Avatar of="account" size={44} initials={initial} picture={picture} />
      <div>
        <b>
          <OneLine>{name ?? email ?? 'Not signed in'}</OneLine>
        </b>
        <p>
          <icons.mail size={14} />
          <OneLine>{email ?? 'Sign in with Google to sync your memory'}</OneLine>
        </p>
        {error && <Note tone="warn">{error}</Note>}
      </div>
      {email ? (
        <Button onClick={() => void signOut()}>Sign out</Button>
      ) : (
        <Button kind="accent" busy={signingIn && 'Signing in…'} onClick={() => void signIn()}>
          Sign in with Google
        </Button>
      )}
    </div>
  )
}
