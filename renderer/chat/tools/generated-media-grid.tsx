import type { ToolMedia } from '../../state/session-tab.ts'

/** What tools made, for a turn to show beside its answer when the tools themselves are folded away. */
export function GeneratedMediaGrid({ attachments }: { attachments: ToolMedia[] }) {
  return attachments.map(({ id, name, dataUrl }) => <img key={id} src={dataUrl} alt={name} />)
}
