import { createContext } from 'react'
import type { HostedSignInStore } from './hosted-sign-in.ts'

/** Null in a page without a key, in which nobody can sign in. */
export const HostedSignInContext = createContext<HostedSignInStore | null>(null)
