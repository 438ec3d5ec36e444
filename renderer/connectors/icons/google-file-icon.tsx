/*
 * Chooses a connector id for a file from its MIME type and address, and draws the picture of a
 * connector in a small square.
 */
import { icons, LogoOrLetter } from '../../kit/index.ts'
import { useConnectorIconSource } from './use-connector-icon-source.ts'

type GoogleFile = { mimeType?: string | undefined; dataUrl?: string | undefined }

const DRIVE_TYPE_ICONS: Record<string, string> = {
  'application/vnd.google-apps.document': 'gdocs',
  'application/vnd.google-apps.spreadsheet': 'gsheets',
  'application/vnd.google-apps.presentation': 'gslides',
}

/** The connector of the service where a file lies; null for a file of this computer. */
export function googleServiceOf({ mimeType = '', dataUrl = '' }: GoogleFile): string | null {
  // Asked before the address, so a Classroom file needs no `drive:` in front.
  if (mimeType === 'application/classroom') return 'classroom'
  // A Drive file of a type outside the table, such as a PDF, gets `drive`.
  return dataUrl.startsWith('drive:') ? (DRIVE_TYPE_ICONS[mimeType] ?? 'drive') : null
}

export function GoogleFileIcon({ connectorId }: { connectorId: string }) {
  const source = useConnectorIconSource(connectorId)
  // An empty source means no built-in picture under this id.
  return source ? <LogoOrLetter pictures={[source]} name={connectorId} size={14} /> : <icons.file size={14} />
}
