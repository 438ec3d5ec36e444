/*
 * Draws what was attached to a message: labelled chips for windows, tabs and files, then the
 * pictures themselves. Attachments are divided by whether an image can be drawn from its data
 * address, and those that cannot become file chips instead of vanishing. Each of the two rows is
 * left out when it would be empty.
 */
import { GoogleFileIcon, googleServiceOf } from '../../connectors/icons/google-file-icon.tsx'
import { icons, OneLine } from '../../kit/index.ts'
import type { MessageAttachment, TabMessage } from '../../state/session-tab.ts'
import { SiteIcon } from './site-button.tsx'
import './sent-contexts.css'

/** The browser draws neither the photos of iPhones nor scans. */
const NOT_DRAWN = /^data:image\/(?:hei[cf]|tiff)/

/** What went with a prompt: windows, browser tabs, files and pictures. */
export function SentContexts({ message }: { message: TabMessage }) {
  // The defaults let a message without these fields be counted and mapped like one with empty
  // lists.
  const { connectedWindows = [], connectedTabs = [], attachments = [] } = message
  const images = attachments.filter(({ type, dataUrl }) => type === 'image' && dataUrl && !NOT_DRAWN.test(dataUrl))
  // Taking the rest by identity puts each attachment in exactly one list: a PNG with its data, a
  // HEIC photo and a PDF give one image and two files.
  const files = attachments.filter((attachment) => !images.includes(attachment))
  // Counted over the three lists together, so that a message with nothing but pictures gets no
  // empty row above them.
  const chips = connectedWindows.length + connectedTabs.length + files.length
  return (
    <>
      {chips > 0 && (
        <div className="sent-contexts">
          {connectedWindows.map(({ name, iconBase64 }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two windows may have one name.
            <span key={index} title={name}>
              <SiteIcon url="" picture={iconBase64 ? `data:image/png;base64,${iconBase64}` : undefined}>
                <i />
              </SiteIcon>
              <OneLine>{name}</OneLine>
            </span>
          ))}
          {connectedTabs.map(({ url, title, favIconUrl }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two tabs may show one page.
            <span key={index} title={`${title} — ${url}`}>
              <SiteIcon url={url} picture={favIconUrl}>
                <i />
              </SiteIcon>
              <OneLine>{title || url}</OneLine>
            </span>
          ))}
          {files.map((file) => (
            <span key={file.id} title={file.name}>
              <FileIcon file={file} />
              <OneLine>{file.name}</OneLine>
            </span>
          ))}
        </div>
      )}
      {images.length > 0 && (
        <div className="sent-images" data-single={images.length === 1}>
          {images.map(({ id, name, dataUrl }) => (
            <img key={id} src={dataUrl} alt={name} loading="lazy" draggable={false} />
          ))}
        </div>
      )}
    </>
  )
}

/**
 * Only the type 'file' is looked up as a Google file; a picture that cannot be drawn gets the
 * plain icon, as does a file for which no service is found.
 */
function FileIcon({ file }: { file: MessageAttachment }) {
  const connectorId = file.type === 'file' ? googleServiceOf(file) : null
  return connectorId ? <GoogleFileIcon connectorId={connectorId} /> : <icons.file size={14} />
}
