import type { TabMessage, ToolMedia } from '../../state/session-tab.ts'

const MEDIA_TYPES = new Set<string>(['image', 'audio', 'video'])

/** The pictures, films and recordings that a tool made. */
export function generatedMedia({ attachments = [] }: TabMessage): ToolMedia[] {
  return attachments.filter(
    (file): file is ToolMedia => MEDIA_TYPES.has(file.type) && Boolean(file.dataUrl || file.path),
  )
}
