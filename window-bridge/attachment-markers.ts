/** How a reply points at a file: `[tarvio-attach: /home/ann/report.pdf caption="The report"]`, anywhere in its text. */
const OPENING = '[tarvio-attach:'

type AttachmentKind = 'image' | 'document' | 'video' | 'audio'
export type MarkedAttachment = { kind: AttachmentKind; path: string; caption?: string; filename?: string }

const PATH = /^(?:"([^"]+)"|([^\s"]\S*))\s*/
const KINDS: ReadonlySet<string> = new Set(['image', 'document', 'video', 'audio'])
const KIND_BY_ENDING: readonly [RegExp, AttachmentKind][] = [
  [/\.(?:png|jpe?g|gif|webp|bmp|heic)$/i, 'image'],
  [/\.(?:mp4|mov|webm|m4v)$/i, 'video'],
  [/\.(?:mp3|wav|m4a|ogg|opus|oga|flac)$/i, 'audio'],
]

/** The text without the markers, and what each of them names. A regular expression would take minutes over odd texts. */
export function splitAttachmentMarkers(text: string): { text: string; references: string[] } {
  const references: string[] = []
  let rest = ''
  let position = 0
  for (let start = text.indexOf(OPENING); start !== -1; start = text.indexOf(OPENING, position)) {
    const end = text.indexOf(']', start)
    if (end === -1) break
    rest += text.slice(position, start)
    references.push(text.slice(start + OPENING.length, end).trim())
    position = end + 1
  }
  return { text: rest + text.slice(position), references }
}

/** Leaves the markers for which `isMeant` says no as text, which points at no file any more. */
export function disarmAttachmentMarkers(text: string, isMeant: (marker: string) => boolean): string {
  let rest = ''
  let position = 0
  for (let start = text.indexOf(OPENING); start !== -1; start = text.indexOf(OPENING, position)) {
    const end = text.indexOf(']', start)
    if (end === -1) break
    const marker = text.slice(start, end + 1)
    rest += text.slice(position, start) + (isMeant(marker) ? marker : `(${marker.slice(1, -1)})`)
    position = end + 1
  }
  return rest + text.slice(position)
}

/** For one of the references that were split off. */
export function writeAttachmentMarker(reference: string): string {
  return `${OPENING} ${reference}]`
}

export function parseAttachmentMarkers(text: string): { cleanText: string; attachments: MarkedAttachment[] } {
  const { text: rest, references } = splitAttachmentMarkers(text)
  const attachments = references.map(readMarker).filter((attachment) => attachment !== undefined)
  return { cleanText: rest.replace(/\n{3,}/g, '\n\n').trim(), attachments }
}

function readMarker(body: string): MarkedAttachment | undefined {
  const [start = '', quotedPath, barePath] = PATH.exec(body) ?? []
  const path = quotedPath ?? barePath
  if (!path) return undefined
  const settings = body.slice(start.length)
  const kind = /kind=([A-Za-z]+)/.exec(settings)?.[1]?.toLowerCase() ?? ''
  return {
    kind: isKind(kind) ? kind : (KIND_BY_ENDING.find(([ending]) => ending.test(path))?.[1] ?? 'document'),
    path,
    caption: readSetting(settings, 'caption'),
    filename: readSetting(settings, 'filename'),
  }
}

function isKind(text: string): text is AttachmentKind {
  return KINDS.has(text)
}

function readSetting(settings: string, name: 'caption' | 'filename'): string | undefined {
  const [, quoted, bare] = new RegExp(`${name}=(?:"([^"]*)"|([^\\s\\]]+))`).exec(settings) ?? []
  return quoted ?? bare
}
