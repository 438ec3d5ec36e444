/** How the conversation shows the tools that were called, and what came of them. */

export { generatedMedia } from './generated-media.ts'
export { GeneratedMediaGrid } from './generated-media-grid.tsx'
export { SystemMessage } from './system-message.tsx'
export { getToolDescription } from './tool-descriptions.ts'
export { ToolGroup } from './tool-group.tsx'
export { ToolResult } from './tool-row.tsx'
