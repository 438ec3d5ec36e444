/*
 * Draws the active tab's attachments as a row of removable chips, and nothing when there are none.
 * The list lives in the session store; a chip holds only whether its picture could be drawn.
 * Removal goes through the store, which then renders the row again without that chip.
 */
import { AnimatePresence, motion } from 'motion/react'
import { useEffect, useRef, useState } from 'react'
import type { TabAttachment } from '../../../window-bridge/prompt-context.ts'
import { GoogleFileIcon, googleServiceOf } from '../../connectors/icons/google-file-icon.tsx'
import { appearances, Chip, icons, ScrollArea } from '../../kit/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { useComposer, useSessionStore } from '../../stores.ts'
import './attachment-chips.css'

const FILE_ICONS: Record<string, icons.IconDrawing> = {
  'image/png': icons.image,
  'image/jpeg': icons.image,
  'image/gif': icons.image,
  'image/webp': icons.image,
  'image/svg+xml': icons.image,
  'text/plain': icons.textFile,
  'text/markdown': icons.textFile,
  'application/json': icons.dataFile,
  'text/yaml': icons.dataFile,
  'text/toml': icons.dataFile,
}

/**
 * Made once at module level: a component created during render would be a new type each time, and
 * React would mount the whole row again.
 */
const MovingScrollArea = motion.create(ScrollArea)

/** What goes with the next prompt of the tab. */
export function AttachmentChips() {
  const attachments = useSessionStore((state) => activeTab(state)?.attachments)
  const remove = (id: string) => {
    useSessionStore.getState().removeAttachment(id)
    // The pressed button goes away with its chip, so the keyboard is handed back to the text
    // field.
    useComposer.getState().focusField()
  }
  if (!attachments?.length) return null
  return (
    <MovingScrollArea
      layoutScroll
      axis="horizontal"
      hideBar
      className="attachment-chips"
      role="list"
      aria-label="Attachments"
    >
      <AnimatePresence initial={false}>
        {attachments.map((attachment) => (
          <AttachmentChip key={attachment.id} attachment={attachment} onRemove={() => remove(attachment.id)} />
        ))}
      </AnimatePresence>
    </MovingScrollArea>
  )
}

type AttachmentChipProps = { attachment: TabAttachment; onRemove: () => void }

function AttachmentChip({ attachment, onRemove }: AttachmentChipProps) {
  const { name, mimeType, dataUrl } = attachment
  const item = useRef<HTMLDivElement>(null)
  // Starts true for any data URL, whatever its type. If the image fails to load, onError switches
  // to the glyph for the MIME type, or to the plain file icon for a type without an entry. A
  // Google file's icon comes before both.
  const [isDrawable, setDrawable] = useState(dataUrl !== undefined)
  const Glyph = FILE_ICONS[mimeType] ?? icons.file
  const connectorId = googleServiceOf(attachment)
  const picture = isDrawable ? <img src={dataUrl} alt={name} onError={() => setDrawable(false)} /> : <Glyph size={14} />
  useEffect(() => {
    // Runs once per chip, when it mounts, so a new one beyond the edge scrolls into view;
    // "nearest" moves nothing if it is already visible.
    item.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' })
  }, [])
  return (
    <motion.div ref={item} layout role="listitem" {...appearances.chip}>
      <Chip
        name={name}
        picture={connectorId ? <GoogleFileIcon connectorId={connectorId} /> : picture}
        onRemove={onRemove}
      />
    </motion.div>
  )
}
