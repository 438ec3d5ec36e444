/** What an agent's model is told of the tools. Each subject has its definitions beside what carries them out, and joins here. */
import type { ToolDefinition } from '../../engine/tools/definitions/tool-definition.ts'
import { BROWSER_TOOL_DEFINITIONS } from './browser/browser-tool-definitions.ts'
import { ACTIVE_TASK_TOOL_DEFINITIONS } from './channels/active-task-tool-definitions.ts'
import { CHANNEL_FILE_TOOL_DEFINITIONS } from './channels/channel-file-tool-definitions.ts'
import { CHANNEL_TOOL_DEFINITIONS } from './channels/channel-tool-definitions.ts'
import { CODE_TOOL_DEFINITIONS } from './code/code-tool-definitions.ts'
import { CONNECTOR_TOOL_DEFINITIONS } from './connectors/connector-tool-definitions.ts'
import { DELIVERY_TOOL_DEFINITIONS } from './deliveries/delivery-tool-definitions.ts'
import { DESKTOP_TOOL_DEFINITIONS } from './desktop/desktop-tool-definitions.ts'
import { FILE_TOOL_DEFINITIONS } from './files/file-tool-definitions.ts'
import { MEDIA_TOOL_DEFINITIONS } from './media/media-tool-definitions.ts'
import { MEMORY_TOOL_DEFINITIONS } from './memories/memory-tool-definitions.ts'
import { NOTE_TOOL_DEFINITIONS } from './notes/note-tool-definitions.ts'
import { ORG_BOARD_TOOL_DEFINITIONS } from './organisation/org-board-tool-definitions.ts'
import { WORKFORCE_TOOL_DEFINITIONS } from './organisation/workforce-tool-definitions.ts'
import { PLAN_TOOL_DEFINITIONS } from './plans/plan-tool-definitions.ts'
import { PLAYBOOK_TOOL_DEFINITIONS } from './playbook/playbook-tool-definitions.ts'
import { SCRATCHPAD_TOOL_DEFINITIONS } from './scratchpads/scratchpad-tool-definitions.ts'
import { SKILL_TOOL_DEFINITIONS } from './skills/skill-tool-definitions.ts'
import { BUS_TOOL_DEFINITIONS } from './tasks/bus-tool-definitions.ts'
import { TASK_TOOL_DEFINITIONS } from './tasks/task-tool-definitions.ts'
import { TEAM_TOOL_DEFINITIONS } from './team/team-tool-definitions.ts'
import { TEAMMATE_TOOL_DEFINITIONS } from './team/teammate-tool-definitions.ts'
import type { AgentToolName } from './tool-table.ts'
import { TRIGGER_TOOL_DEFINITIONS } from './triggers/trigger-tool-definitions.ts'
import { USER_MESSAGE_TOOL_DEFINITIONS } from './user-messages/user-message-tool-definitions.ts'

/**
 * Every name is optional, so that each subject can define just its own tools. In return, the
 * compiler doesn't notice a row of `TOOL_TABLE` that has no definition, and a lookup by name may
 * give undefined. Names come from the table, so a new tool needs its row there first.
 */
export type AgentToolDefinitions = { [Name in AgentToolName]?: ToolDefinition }

/**
 * The spreads run from top to bottom, so if two subjects defined the same name, the later one
 * would replace the earlier without an error. Unknown names aren't caught here either, because
 * TypeScript doesn't look for excess keys in a spread; the `satisfies AgentToolDefinitions` at a
 * subject's own object does that, as in the teammate definitions. A new subject has to be added to
 * this list, or its definitions are missing from the whole. `tool-table.ts` is imported for its
 * type only, so loading this module doesn't load the table through that import.
 */
export const TOOL_DEFINITIONS: AgentToolDefinitions = {
  ...BROWSER_TOOL_DEFINITIONS,
  ...CONNECTOR_TOOL_DEFINITIONS,
  ...DESKTOP_TOOL_DEFINITIONS,
  ...MEDIA_TOOL_DEFINITIONS,
  ...CODE_TOOL_DEFINITIONS,
  ...DELIVERY_TOOL_DEFINITIONS,
  ...ACTIVE_TASK_TOOL_DEFINITIONS,
  ...CHANNEL_FILE_TOOL_DEFINITIONS,
  ...CHANNEL_TOOL_DEFINITIONS,
  ...FILE_TOOL_DEFINITIONS,
  ...MEMORY_TOOL_DEFINITIONS,
  ...NOTE_TOOL_DEFINITIONS,
  ...WORKFORCE_TOOL_DEFINITIONS,
  ...ORG_BOARD_TOOL_DEFINITIONS,
  ...PLAN_TOOL_DEFINITIONS,
  ...PLAYBOOK_TOOL_DEFINITIONS,
  ...SCRATCHPAD_TOOL_DEFINITIONS,
  ...SKILL_TOOL_DEFINITIONS,
  ...TASK_TOOL_DEFINITIONS,
  ...BUS_TOOL_DEFINITIONS,
  ...TEAM_TOOL_DEFINITIONS,
  ...TEAMMATE_TOOL_DEFINITIONS,
  ...TRIGGER_TOOL_DEFINITIONS,
  ...USER_MESSAGE_TOOL_DEFINITIONS,
}
