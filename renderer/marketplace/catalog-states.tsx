/*
 * Draws what a catalogue shows when it has no cards to give: placeholder rows while it loads, or
 * the reason of a failure with a button to try again.
 */
import { Button, EmptyState, icons, Loading } from '../kit/index.ts'
import { cutMessage } from './plugin-texts.ts'

/**
 * The three dots come on top of this, so a cut title has 103 characters.
 */
const MAX_ERROR_LENGTH = 100

export function CatalogLoading({ text }: { text: string }) {
  return <Loading text={text} rows={{ count: 3, height: 72, twoLines: true }} />
}

export function CatalogFailure({ error, onRetry }: { error: string; onRetry: () => void }) {
  return (
    <EmptyState
      failed
      icon={icons.failed}
      title={cutMessage(error, MAX_ERROR_LENGTH, '...')}
      action={
        <Button icon={icons.retry} onClick={onRetry}>
          Retry
        </Button>
      }
    />
  )
}
