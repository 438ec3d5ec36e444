import { readCount, recordOf, recordsOf, type ServiceRequest, type ToolArguments, textOf } from './tool-arguments.ts'

const FILES = 'https://www.googleapis.com/drive/v3/files'
const FIELDS = 'files(id,name,mimeType,modifiedTime,iconLink,webViewLink)'
/** Google would leave out those of shared drives, and name what lies in the bin. */
const ALL_KEPT_FILES = { q: 'trashed = false', supportsAllDrives: 'true', includeItemsFromAllDrives: 'true' }
/** The first word that is found counts: the types of all Office files hold "document". */
const TYPES = { spreadsheet: 'sheet', presentation: 'slides', folder: 'folder', document: 'doc' }

export async function listDriveFiles(request: ServiceRequest, { maxResults }: ToolArguments) {
  const pageSize = String(readCount(maxResults, { usual: 15, min: 1, max: 50 }))
  const query = new URLSearchParams({ orderBy: 'modifiedTime desc', pageSize, fields: FIELDS, ...ALL_KEPT_FILES })
  const { files } = recordOf(await request(`${FILES}?${query}`))
  return {
    files: recordsOf(files).map(({ id, name, mimeType, modifiedTime, iconLink, webViewLink }) => {
      const type = Object.entries(TYPES).find(([word]) => textOf(mimeType).includes(word))?.[1] ?? 'file'
      return { id, name, mimeType, modifiedTime, iconLink, webViewLink, type }
    }),
  }
}
