import { useEffect, useRef, useState } from 'react'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { Button, CopyButton, icons, Note, Tabs, TextArea } from '../../kit/index.ts'
import { IMPORT_SOURCES, MEMORY_EXTRACTION_PROMPT } from './import-sources.ts'

type Status = { isOk: boolean; text: string /** Goes by itself. */; isBrief: boolean }

const BRIEF_MS = 4_000
const READY: Status = { isOk: true, text: 'Connections ready in your memory graph.', isBrief: true }

/** Takes over what another assistant remembers of the user. */
export function MemoryImportPanel() {
  const [sourceId, setSourceId] = useState<string>(IMPORT_SOURCES[0].id)
  const [text, setText] = useState('')
  const [importing, setImporting] = useState(false)
  /** An import waits for its connections. Without a model these are ready before the page is drawn anew. */
  const isLinking = useRef(false)
  const [status, setStatus] = useState<Status | null>(null)
  const { label, hint, exportUrl } = IMPORT_SOURCES.find(({ id }) => id === sourceId) ?? IMPORT_SOURCES[0]
  useEffect(() => {
    if (!status?.isBrief) return
    const timer = setTimeout(() => setStatus(null), BRIEF_MS)
    return () => clearTimeout(timer)
  }, [status])
  useEffect(
    () =>
      tarvio.onMemoryImported(() => {
        if (isLinking.current) setStatus(READY)
        isLinking.current = false
      }),
    [],
  )

  const importText = async () => {
    setImporting(true)
    setStatus(null)
    isLinking.current = true
    const fail = (reason: string, isBrief = true) => {
      isLinking.current = false
      setStatus({ isOk: false, text: reason, isBrief })
    }
    try {
      const { success, sectionsImported: count } = await tarvio.importMemoryText(text)
      if (success && count > 0) {
        const entries = count === 1 ? 'entry' : 'entries'
        const imported = `Imported ${count} ${entries} from ${label}. Building connections…`
        setStatus(isLinking.current ? { isOk: true, text: imported, isBrief: false } : READY)
        setText((typed) => (typed === text ? '' : typed)) // what was pasted meanwhile is the next import
      } else if (success) {
        fail(`No memories found in this text. Give ${label} the extraction prompt and paste its answer here.`, false)
      } else fail('Import failed. Try again.')
    } catch (error) {
      fail(errorMessage(error) || 'Import failed.')
    }
    setImporting(false)
  }
  return (
    <div className="memory-import">
      <Tabs
        label="Import memory from another AI"
        options={IMPORT_SOURCES.map(({ id, label }) => ({ value: id as string, label }))}
        value={sourceId}
        onChange={setSourceId}
      />
      <p>{hint}</p>
      <div className="memory-import-row">
        <Button icon={icons.outside} onClick={() => void settle(tarvio.openExternal(exportUrl))}>
          Open {label} settings
        </Button>
        <CopyButton text={MEMORY_EXTRACTION_PROMPT} label="Copy extraction prompt" />
      </div>
      <TextArea
        label="Memory"
        rows={6}
        placeholder={`Paste your exported ${label} memory here…`}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="memory-import-row">
        <Button
          kind="primary"
          icon={icons.upload}
          disabled={!text.trim()}
          busy={importing && 'Importing…'}
          onClick={() => void importText()}
        >
          Import from {label}
        </Button>
        {status && <Note tone={status.isOk ? 'default' : 'warn'}>{status.text}</Note>}
      </div>
    </div>
  )
}
