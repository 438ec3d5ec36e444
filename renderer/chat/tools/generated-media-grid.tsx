/*
 * Lays out what tools have made. Attachments that carry a dataUrl are split by type into pictures,
 * video players and audio players, while those without one become buttons that hand their path to
 * openFile. A click on a picture stores it in `zoomed`, from which ZoomLayer takes its picture and
 * name until onClose sets it back to null.
 */
import { useState } from 'react'
import { icons, OneLine, ToolCard, ZoomLayer } from '../../kit/index.ts'
import type { ToolMedia } from '../../state/session-tab.ts'
import { openFile } from './open-file.ts'
import './generated-media-grid.css'

/** Also for a turn to show beside its answer, when the tools themselves are folded away. */
export function GeneratedMediaGrid({ attachments }: { attachments: ToolMedia[] }) {
  const [zoomed, setZoomed] = useState<ToolMedia | null>(null)
  // An empty dataUrl counts as none. The filter for the file buttons below is the exact opposite
  // of this one, so no attachment appears both as media and as a button; keep the two in step.
  const shown = attachments.filter(({ dataUrl }) => dataUrl)
  const ofType = (type: ToolMedia['type']) => shown.filter((media) => media.type === type)
  const images = ofType('image')
  return (
    <div className="generated-media">
      {images.length > 0 && (
        <div className="generated-images" data-single={images.length === 1}>
          {images.map((image) => (
            <button key={image.id} type="button" aria-label={`Enlarge ${image.name}`} onClick={() => setZoomed(image)}>
              <img src={image.dataUrl} alt={image.name} />
            </button>
          ))}
        </div>
      )}
      {ofType('video').map(({ id, name, dataUrl }) => (
        // biome-ignore lint/a11y/useMediaCaption: there are no captions for what a model has just made.
        <video key={id} src={dataUrl} aria-label={name} controls />
      ))}
      {ofType('audio').map(({ id, name, dataUrl }) => (
        <div key={id} className="generated-audio">
          <OneLine>{name}</OneLine>
          {/* biome-ignore lint/a11y/useMediaCaption: as above. */}
          <audio src={dataUrl} aria-label={name} controls />
        </div>
      ))}
      {attachments
        .filter(({ dataUrl }) => !dataUrl)
        .map(({ id, name, path }) => (
          <ToolCard key={id}>
            <button type="button" className="file-card" onClick={() => openFile(path)}>
              <icons.file size={16} />
              <OneLine>{name}</OneLine>
              Open
            </button>
          </ToolCard>
        ))}
      <ZoomLayer picture={zoomed?.dataUrl ?? null} name={zoomed?.name ?? ''} onClose={() => setZoomed(null)} />
    </div>
  )
}
