/*
 * Shows one of two dialogs for making a second copy of an imported agent, or nothing, as the
 * useReimport store says. Confirming calls runReImport, which clears asked and so closes the first
 * dialog. If the source then fails and a cached version can serve, the store fills fallback and
 * the second one appears. Neither dialog keeps state of its own.
 */
import { Button, icons, Modal, OneLine } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

export function ReimportDialogs() {
  const { useReimport } = useAgentsPage()
  const asked = useReimport((state) => state.asked)
  const fallback = useReimport((state) => state.fallback)
  const { ask, runReImport, closeFallback, takeCachedVersion } = useReimport.getState()
  // The question comes first, so one put while a fallback is set covers that dialog instead of
  // opening beside it.
  if (asked) {
    // Only backing out needs this, as runReImport clears asked itself.
    const close = () => ask(null)
    return (
      <Modal
        width={420}
        backdrop="blur"
        title={<OneLine>Re-import {asked.name}?</OneLine>}
        onBackdropClick={close}
        onEscape={close}
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button kind="primary" onClick={() => void runReImport(asked)}>
              Re-import
            </Button>
          </>
        }
      >
        This creates a fresh duplicate of the agent from{' '}
        {asked.importedFromUrl ? 'the latest version of its source' : 'its cached spec'}. The original agent stays
        exactly as-is. Use this only when you actually want a second copy or to pull upstream changes.
      </Modal>
    )
  }
  if (!fallback) return null
  return (
    <Modal
      width={440}
      backdrop="blur"
      icon={<icons.failed size={18} color="var(--tarvio-status-error)" />}
      title="Could not pull latest"
      onBackdropClick={closeFallback}
      onEscape={closeFallback}
      footer={
        <>
          <Button onClick={closeFallback}>Cancel</Button>
          <Button kind="primary" onClick={() => void takeCachedVersion()}>
            Use cached version
          </Button>
        </>
      }
    >
      <div className="reimport-failure">
        Re-importing {fallback.agentName} from the original source URL failed:
        <code>{fallback.error}</code>
        You can still create a duplicate from the cached version saved when you first imported this agent.
      </div>
    </Modal>
  )
}
