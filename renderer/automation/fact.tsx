import type { ComponentProps, ReactNode } from 'react'
import { Badge } from '../kit/index.ts'
import './fact.css'

/** One fact of a run, where there is anything to tell. */
export function Fact({ tone, children }: { tone?: ComponentProps<typeof Badge>['tone']; children: ReactNode }) {
  return children ? <Badge tone={tone}>{children}</Badge> : null
}

export function VerifiedFact({ verified }: { verified: boolean | undefined }) {
  return <Fact tone={verified ? 'success' : 'error'}>{verified ? 'Verified' : 'Unverified'}</Fact>
}
