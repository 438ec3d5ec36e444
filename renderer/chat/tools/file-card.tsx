/*
 * Shows a successful write as a button with the file's name and size, which opens the file when
 * clicked; an answer that parseWrittenFile turns down, such as a failed write, gives no card.
 */
import { icons, OneLine, ToolCard } from '../../kit/index.ts'
import { openFile } from './open-file.ts'
import { fileNameOf, formatSize, parseWrittenFile } from './tool-results.ts'
import './result-cards.css'

export function FileCard({ content }: { content: string }) {
  const file = parseWrittenFile(content)
  if (!file) return null
  return (
    <ToolCard>
      <button type="button" className="file-card" onClick={() => openFile(file.path)}>
        <icons.file size={16} />
        <span>
          <OneLine>{fileNameOf(file.path)}</OneLine>
          <span>{formatSize(file.size)}</span>
        </span>
        Open
      </button>
    </ToolCard>
  )
}
