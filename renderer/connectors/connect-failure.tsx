import { useEffect } from 'react'
import { Note } from '../kit/index.ts'
import { useConnectorLinks } from '../stores.ts'
import './connect-failure.css'

/** Why a press on "Connect" led nowhere. It goes with the list that it stands in. */
export function ConnectFailure() {
  const { failure, forgetFailure } = useConnectorLinks()
  useEffect(() => forgetFailure, [forgetFailure])
  if (!failure) return null
  return (
    <div className="connect-failure">
      <Note tone="warn" onDismiss={forgetFailure}>
        {failure}
      </Note>
    </div>
  )
}
