/** The tools that Tarvio itself gives the main chat, and how another subsystem defines its own. */

export { createCommandTool } from './command-tool.ts'
export { defineTools, type ToolExecutors } from './define-tools.ts'
export { createDesktopTools } from './desktop-tools.ts'
export { createFileTools } from './file-tools.ts'
export { createMemoryTools } from './memory-tools.ts'
export { createOrganisationBoardTool } from './organisation-board-tool.ts'
export { createSearchTool } from './search-tool.ts'
export { createSkillTool } from './skill-tool.ts'
export { createSystemInfoTool } from './system-info-tool.ts'
export { createTimerTool } from './timer-tool.ts'
export { createWebTools } from './web-tools.ts'
export { createWindowTool } from './window-tool.ts'
