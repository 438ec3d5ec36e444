type PermissionDeniedCardProps = {
  /** As a run reports them: names, or records that hold one. */
  tools: unknown[]
  sessionId: string | null
  projectPath: string
  onDismiss: () => void
}

export function PermissionDeniedCard({ onDismiss }: PermissionDeniedCardProps) {
  return (
    <button type="button" onClick={onDismiss}>
      Dismiss
    </button>
  )
}
