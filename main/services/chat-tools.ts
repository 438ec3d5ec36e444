/**
 * What Tarvio itself lets the main chat do. Each subsystem joins here with a line: an object that holds, by their names, what
 * carries out its tools. What the model is told of them already stands in `engine/tools/definitions`.
 */
import { homedir } from 'node:os'
import type { Frame } from '../app/frame.ts'
import type { ScreenCaptures } from '../app/overlay/screen-captures.ts'
import type { ChromeExtensionBridge } from '../browser/extension/chrome-extension-bridge.ts'
import type { BrowserExtensionFiles } from '../browser/extension/extension-files.ts'
import type { WindowTexts } from '../cli/window-texts/window-texts.ts'
import type { AccountSubscriptions } from '../deliveries/subscriptions/account-subscriptions.ts'
import { createNotifyTools } from '../deliveries/subscriptions/notify-tools.ts'
import type { BuiltinTool, ChatMemory, ChatModels } from '../engine/index.ts'
import {
  createAgentTools,
  createBluetoothTool,
  createBrowserTool,
  createCalendarTools,
  createCommandTool,
  createComputerTool,
  createDesktopTools,
  createFileTools,
  createMemoryTools,
  createReminderTools,
  createScreenTool,
  createSearchTool,
  createSkillTool,
  createSystemInfoTool,
  createTimerTool,
  createWebTools,
  createWindowTool,
  defineTools,
} from '../engine/tools/index.ts'
import type { SkillManager } from '../extensions/skills/skill-manager.ts'
import { createMediaTools } from '../media/media-tools.ts'
import type { OrganisationMemories } from '../memory/index.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { createCliChatServices } from './cli-chat-services.ts'
import type { createComputerUseServices } from './computer-use-services.ts'
import type { ModelServices } from './model-services.ts'

/** As much as the answer of a tool has room for. */
const WINDOW_TEXT_LENGTH = 8_000

export type ChatToolDependencies = {
  frame: Frame
  programs: LocalPrograms
  chatMemory: ChatMemory
  organisationMemories: OrganisationMemories
  captureScreen: () => ReturnType<ScreenCaptures['captureScreenForChat']>
  fileWritten: (path: string) => void
  windowTexts: WindowTexts
  skillManager: SkillManager
  models: Pick<ModelServices, 'media' | 'creditTracker' | 'completionTransport'>
  chatModels: ChatModels
  chromeExtensionBridge: ChromeExtensionBridge
  browserExtensionFiles: BrowserExtensionFiles
  accountSubscriptions: AccountSubscriptions
} & Pick<
  ReturnType<typeof createComputerUseServices>,
  'desktop' | 'desktopSafety' | 'desktopController' | 'runCuaSession' | 'automationTraces'
> &
  Pick<ReturnType<typeof createCliChatServices>, 'claudeCodeManager' | 'screenClis' | 'createClaudeAdapter'> &
  Omit<Parameters<typeof createAgentTools>[0], 'environment' | 'fetch' | 'log'>

export function createChatTools(dependencies: ChatToolDependencies): BuiltinTool[] {
  const { frame, programs, chatMemory, captureScreen, fileWritten, desktop, windowTexts, skillManager } = dependencies
  const { system } = frame.shell
  const device = { homeFolder: homedir(), environment: process.env, platform: process.platform, programs }
  const log = (message: string) => frame.log('TarvioEngine', message)
  return defineTools({
    ...createDesktopTools({
      system,
      captureScreen,
      openDesktop: () => desktop.screen.open(),
      apps: desktop.apps,
    }),
    ...createWindowTool({
      listWindows: () => desktop.windows.listWindows(process.pid),
      extractAccessibilityTree: (appName, pid) =>
        windowTexts.extractAccessibilityTree(appName, pid, WINDOW_TEXT_LENGTH),
    }),
    ...createWebTools({ ...device, fetch: system.fetch }),
    ...createCommandTool(device),
    ...createFileTools({ ...device, fileWritten }),
    ...createSearchTool(device),
    ...createSystemInfoTool(device),
    // Elsewhere a model would take them for the user's calendar, and send them to settings that are not there.
    ...(device.platform === 'darwin' && {
      ...createCalendarTools(device),
      ...createReminderTools(device),
      ...createBluetoothTool(device),
    }),
    ...createTimerTool({
      notify: (notification) => system.notify(notification),
      tellOutside: (context, text) => dependencies.accountSubscriptions.tellOutside(context, text),
      getAccountId: () => frame.accounts.getCurrentAccountId(),
      log,
    }),
    ...createBrowserTool({
      ...dependencies,
      safety: dependencies.desktopSafety,
      completionTransport: dependencies.models.completionTransport,
      getExtensionFolder: () => dependencies.browserExtensionFiles.getExtensionBundleInfo().bundlePath,
      log,
    }),
    ...createComputerTool(dependencies),
    ...createScreenTool({
      ...dependencies,
      safety: dependencies.desktopSafety,
      isClaudeActive: () => dependencies.claudeCodeManager.isActive(),
      otherClis: dependencies.screenClis.filter(({ model }) => model !== 'claude-code'),
      extractAccessibilityTree: (appName) => windowTexts.extractAccessibilityTree(appName),
      captureScreen: async () => ({ dataUrl: await desktop.screen.captureScreenshot() }),
      log,
    }),
    ...createMemoryTools(chatMemory, dependencies.organisationMemories),
    ...createMediaTools({ ...dependencies.models, log }),
    ...createAgentTools({ ...dependencies, ...device, fetch, log }),
    ...createNotifyTools(dependencies.accountSubscriptions),
    ...createSkillTool({
      invokeSkill: (name, args) => skillManager.invoke(name, args),
      locateSkill: (name) => skillManager.get(name)?.path,
      log,
    }),
  })
}
