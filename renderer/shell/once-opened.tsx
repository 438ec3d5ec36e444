import { type ReactNode, Suspense, useState } from 'react'

/** For parts that are loaded when they are first shown. They stay then, so that they can close as they like. */
export function OnceOpened({ open, children }: { open: boolean; children: ReactNode }) {
  const [hasOpened, setHasOpened] = useState(open)
  if (open && !hasOpened) setHasOpened(true)
  return hasOpened && <Suspense>{children}</Suspense>
}
