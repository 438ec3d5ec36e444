/** What the agents can do. Each subsystem joins here with a line: an object that holds, by their names, what carries out its tools. */
import { dirname, resolve } from 'node:path'
import { AgentToolList } from '../agents/tools/agent-tool-list.ts'
import { createBrowserTool } from '../agents/tools/browser/browser-tool.ts'
import { createActiveTaskTools } from '../agents/tools/channels/active-task-tools.ts'
import { createChannelFileTools } from '../agents/tools/channels/channel-file-tools.ts'
import { takingChannelNames } from '../agents/tools/channels/channel-names.ts'
import { createChannelTools } from '../agents/tools/channels/channel-tools.ts'
import { createDeliberationTools } from '../agents/tools/channels/deliberation-tools.ts'
import { createCodeTools } from '../agents/tools/code/code-tools.ts'
import { AgentCustomTools } from '../agents/tools/code/custom-tools.ts'
import { NodeProcesses } from '../agents/tools/code/node-process.ts'
import { createConnectorTools } from '../agents/tools/connectors/connector-tools.ts'
import { createDeliveryTools } from '../agents/tools/deliveries/delivery-tools.ts'
import { createComputerTool } from '../agents/tools/desktop/computer-tool.ts'
import { createScreenTool } from '../agents/tools/desktop/screen-tool.ts'
import { createFileTools } from '../agents/tools/files/file-tools.ts'
import { createMediaTools } from '../agents/tools/media/media-tools.ts'
import { createMemoryTools } from '../agents/tools/memories/memory-tools.ts'
import { createNoteTools } from '../agents/tools/notes/note-tools.ts'
import { createOrgBoardTools } from '../agents/tools/organisation/org-board-tools.ts'
import { createWorkforceTools } from '../agents/tools/organisation/workforce-tools.ts'
import { createPlanTools } from '../agents/tools/plans/plan-tools.ts'
import { createPlaybookTool } from '../agents/tools/playbook/playbook-tool.ts'
import { createScratchpadTools } from '../agents/tools/scratchpads/scratchpad-tools.ts'
import { createSkillTools } from '../agents/tools/skills/skill-tools.ts'
import { createBusTools } from '../agents/tools/tasks/bus-tools.ts'
import { createTaskTools } from '../agents/tools/tasks/task-tools.ts'
import { createTeamTools } from '../agents/tools/team/team-tools.ts'
import { createTeammateTools } from '../agents/tools/team/teammate-tools.ts'
import { createTriggerTools } from '../agents/tools/triggers/trigger-tools.ts'
import { createUserMessageTools } from '../agents/tools/user-messages/user-message-tools.ts'
import type { Frame } from '../app/frame.ts'
import { messagingDownloadsFolder } from '../messaging/daemon-contract.ts'
import type { createAgentServices } from './agent-services.ts'
import type { createBrowserServices } from './browser-services.ts'
import type { createChannelServices } from './channel-services.ts'
import type { createCliChatServices } from './cli-chat-services.ts'
import type { createCliServices } from './cli-services.ts'
import type { createComputerUseServices } from './computer-use-services.ts'
import type { createConnectorServices } from './connector-services.ts'
import type { createExtensionServices } from './extension-services.ts'
import type { ModelServices } from './model-services.ts'
import type { OrganisationServices } from './organisation-services.ts'

type Dependencies = ReturnType<typeof createAgentServices> &
  ReturnType<typeof createChannelServices> &
  ReturnType<typeof createConnectorServices> &
  ReturnType<typeof createExtensionServices> &
  ReturnType<typeof createBrowserServices> &
  ReturnType<typeof createComputerUseServices> &
  Pick<ReturnType<typeof createCliServices>, 'windowTexts'> &
  Pick<ReturnType<typeof createCliChatServices>, 'screenClis'> &
  OrganisationServices &
  Pick<ModelServices, 'media' | 'creditTracker' | 'providerManager'> & { frame: Frame }

export function createAgentTools({ frame, ...dependencies }: Dependencies): AgentToolList {
  const { system } = frame.shell
  const common = {
    ...dependencies,
    environment: process.env,
    platform: process.platform,
    log: (message: string) => frame.log('agent', message),
    wasSent: (path: string) =>
      dependencies.deliveryAttachments.holds(path) ||
      dirname(resolve(path)) === messagingDownloadsFolder(frame.accounts.getAccountUserDataRoot()),
  }
  const processes = new NodeProcesses(frame.shell.app.scriptCommand)
  const customTools = new AgentCustomTools(processes)
  return new AgentToolList({
    executors: {
      ...createFileTools({ ...common, fetch: system.fetch }),
      ...createBrowserTool({ ...common, fetch: system.fetch }),
      ...createCodeTools({ processes, customTools }),
      ...createNoteTools(),
      ...createMemoryTools(),
      ...createPlanTools(),
      ...createPlaybookTool(),
      ...createScratchpadTools(),
      ...createUserMessageTools(),
      ...createTaskTools(common),
      ...createBusTools(common),
      ...createTeamTools(common),
      ...createTeammateTools(common),
      ...createWorkforceTools(common),
      ...createOrgBoardTools(common),
      ...createDeliveryTools(common),
      ...createSkillTools(common),
      ...createTriggerTools(),
      ...takingChannelNames(
        { ...createChannelTools(common), ...createActiveTaskTools(common), ...createChannelFileTools(common) },
        common,
      ),
      ...createDeliberationTools(common),
      ...createConnectorTools({
        ...common,
        getCurrentAccountId: () => frame.accounts.getCurrentAccountId(),
        fetch: system.fetch,
      }),
      ...createMediaTools(common),
      ...createComputerTool(common),
      ...createScreenTool({
        ...common,
        safety: dependencies.desktopSafety,
        extractAccessibilityTree: (appName) => dependencies.windowTexts.extractAccessibilityTree(appName),
      }),
    },
    customTools,
  })
}
