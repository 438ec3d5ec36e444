import { OneLine } from '../../kit/index.ts'
import type { MessageAttachment, TabMessage } from '../../state/session-tab.ts'
import { SiteIcon } from './site-button.tsx'
import './sent-contexts.css'

const DRIVE = 'https://drive.google.com'
const CLASSROOM = 'https://classroom.google.com'

/** What went with a prompt: windows, browser tabs, files of online services and pictures. */
export function SentContexts({ message }: { message: TabMessage }) {
  const { connectedWindows = [], connectedTabs = [], attachments = [] } = message
  const onlineFiles = attachments.flatMap((file) => {
    const site = siteOf(file)
    return site === undefined ? [] : [{ ...file, site }]
  })
  const images = attachments.filter(({ type, dataUrl }) => type === 'image' && dataUrl)
  const chips = connectedWindows.length + connectedTabs.length + onlineFiles.length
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
          {onlineFiles.map(({ id, name, site }) => (
            <span key={id}>
              <SiteIcon url={site} />
              <OneLine>{name}</OneLine>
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

/** Of a file that lies with an online service; empty when it has no icon of its own. */
function siteOf({ type, dataUrl = '', mimeType }: MessageAttachment): string | undefined {
  if (type !== 'file') return undefined
  if (mimeType === 'application/classroom') return CLASSROOM
  if (dataUrl.startsWith('drive:')) return DRIVE
  return dataUrl.startsWith('classroom:') ? '' : undefined
}
