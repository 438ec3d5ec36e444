/*
 * Shows an exported agent as JSON and offers three ways out: a snippet for the community, a file,
 * or the clipboard. The store holds the export and does both kinds of copying, with their notices;
 * only saving the file happens here. The dialog is open for as long as the store has an export.
 */
import { Button, icons, Modal, OneLine, ScrollArea, scrollByKeyboard } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { exportFileName, exportJsonString } from './exported-agent.ts'

export function ExportDialog() {
  const { useActions } = useAgentsPage()
  const exported = useActions((state) => state.exported)
  const { closeExportModal, copyExportToClipboard, shareExportToCommunity } = useActions.getState()
  if (!exported) return null
  const { agentName, config } = exported
  // The same text is shown and saved, so the file holds exactly what the user has read.
  const json = exportJsonString(config)
  return (
    <Modal
      width={600}
      backdrop="blur"
      title={<OneLine>Export {agentName}</OneLine>}
      subtitle="Portable .tarvio-agent.json · sensitive data stripped · playbook included"
      onClose={closeExportModal}
      onBackdropClick={closeExportModal}
      onEscape={closeExportModal}
      footer={
        <>
          <Button
            icon={icons.share}
            title="Copy a shareable snippet for the community registry"
            onClick={() => void shareExportToCommunity()}
          >
            Share to community
          </Button>
          <Button icon={icons.download} onClick={() => download(exportFileName(config), json)}>
            Save as file
          </Button>
          <Button kind="primary" icon={icons.copy} onClick={() => void copyExportToClipboard()}>
            Copy JSON
          </Button>
        </>
      }
    >
      <ScrollArea className="exported-json" ref={scrollByKeyboard}>
        <pre>{json}</pre>
      </ScrollArea>
    </Modal>
  )
}

/**
 * Saves the text through a link that is never put on the page: clicking it with `download` set
 * makes the browser store the blob under that name.
 */
function download(fileName: string, text: string) {
  const address = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  Object.assign(document.createElement('a'), { href: address, download: fileName }).click()
  // Until it is revoked, the address keeps the blob in memory for as long as the page lives.
  URL.revokeObjectURL(address)
}
