import type { TabMessage } from '../../state/session-tab.ts'
import { getToolDescription } from './tool-descriptions.ts'

type ToolGroupProps = {
  /** Calls that follow each other; at least one. */
  tools: TabMessage[]
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
}

export function ToolGroup({ tools }: ToolGroupProps) {
  return tools.map(({ id, toolName = 'Tool', toolInput }) => <p key={id}>{getToolDescription(toolName, toolInput)}</p>)
}
