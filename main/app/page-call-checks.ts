/**
 * What the arguments of a page's call must be before anything is done with them. The types promise it; these checks keep the
 * promise also for a page whose own code has gone astray, and nothing that cannot be used is ever stored. Calls that are
 * missing here take no arguments, or answer a mistake in words of their own.
 */
import type { AgentPatch, TranscriptFilter } from '../../window-bridge/agent-data.ts'
import type { ApprovalResponse } from '../../window-bridge/agents.ts'
import type { BrowserConfirmationAnswer, BrowserInputEvent } from '../../window-bridge/browser.ts'
import type {
  ChannelMessageSelection,
  ChannelPatch,
  NewChannel,
  NewChannelMessage,
} from '../../window-bridge/channels.ts'
import type {
  ChatConversation,
  ChatImageAttachment,
  ChatMessageRecord,
  PromptOptions,
  PromptPlace,
  PromptRequest,
  ShownEnd,
} from '../../window-bridge/chat.ts'
import type {
  AttachedFile,
  ComposedDelivery,
  DeliveryFilter,
  UserReview,
} from '../../window-bridge/delivery-requests.ts'
import type {
  DiscoveryRequest,
  GitHubImportRequest,
  TeamImportDestination,
  TeamImportRequest,
} from '../../window-bridge/github-imports.ts'
import type { PluginInstallRequest } from '../../window-bridge/marketplace.ts'
import type { McpAddress, McpProgram, NewCustomMcpServer } from '../../window-bridge/mcp-servers.ts'
import type { MemoryScope } from '../../window-bridge/memory.ts'
import type { Messages, Requests } from '../../window-bridge/messages.ts'
import type { ChatMessage } from '../../window-bridge/orbs.ts'
import { isBoardConfig } from '../../window-bridge/organisation.ts'
import type { ContentBounds } from '../../window-bridge/overlay.ts'
import {
  type Check,
  either,
  isBoolean,
  isNumber,
  isRecord,
  isText,
  listOf,
  mapOf,
  oneOf,
  orAbsent,
  orNull,
  recordOf,
} from '../../window-bridge/shapes.ts'

type SectionPatch = Parameters<Requests['dori:update-section']>[1]
type NewDepartment = Parameters<Requests['dori:department-create']>[0]
type DepartmentPatch = Parameters<Requests['dori:department-update']>[1]

type ArgumentCheck = (argument: unknown) => boolean

/** Some pages send null where they have nothing. */
const optional = <Value>(check: Check<Value>) => orAbsent(orNull(check)) as Check<Value | undefined>

const isDeliveryFilter = recordOf<DeliveryFilter>({
  archived: optional(isBoolean),
  agentId: optional(isText),
  orgId: optional(isText),
  limit: optional(isNumber),
})
const isTranscriptFilter = recordOf<TranscriptFilter>({
  displayMode: orAbsent(isText),
  source: orAbsent(isText),
  requestedBy: orAbsent(isText),
  from: orAbsent(isNumber),
})
const isUserReview = recordOf<UserReview>({ deliveryId: isText, actorAgentId: isText, feedback: optional(isText) })

const isMemoryScope = oneOf('agent', 'department', 'section', 'global', 'user')

const isMouseInput = recordOf<Extract<BrowserInputEvent, { button: string }>>({
  type: oneOf('mouseDown', 'mouseUp', 'mouseMove'),
  x: isNumber,
  y: isNumber,
  button: oneOf('left', 'middle', 'right'),
  clickCount: isNumber,
})
const isWheelInput = recordOf<Extract<BrowserInputEvent, { type: 'mouseWheel' }>>({
  type: oneOf('mouseWheel'),
  x: isNumber,
  y: isNumber,
  deltaX: isNumber,
  deltaY: isNumber,
  canScroll: oneOf(true),
})
const isKeyInput = recordOf<Extract<BrowserInputEvent, { keyCode: string }>>({
  type: oneOf('keyDown', 'keyUp', 'char'),
  keyCode: isText,
  modifiers: listOf(oneOf('shift', 'control', 'meta', 'alt')),
})
const isBrowserInput: ArgumentCheck = (value) => isMouseInput(value) || isWheelInput(value) || isKeyInput(value)
const isConfirmationAnswer = recordOf<BrowserConfirmationAnswer>({
  agentId: orAbsent(isText),
  targetFingerprint: orAbsent(isText),
  actionType: orAbsent(oneOf('click', 'type_with_submit', 'press_enter')),
  reason: orAbsent(isText),
})

const isBytes = (value: unknown): value is Uint8Array => value instanceof Uint8Array
const isAttachedFile = recordOf<AttachedFile>({ name: isText, mimeType: optional(isText), buffer: isBytes })
const isComposedDelivery = recordOf<ComposedDelivery>({
  draftId: isText,
  title: isText,
  body: isText,
  toAgentId: isText,
  toAgentName: optional(isText),
  color: optional(isText),
  parentDeliveryId: optional(isText),
  threadId: optional(isText),
})
const isForward = recordOf<{ sourceDeliveryId: string; draftId: string }>({ sourceDeliveryId: isText, draftId: isText })

const isDepartmentPatch = recordOf<DepartmentPatch>({
  id: orAbsent(isText),
  name: orAbsent(isText),
  description: orAbsent(isText),
  managerId: orAbsent(orNull(isText)),
  agentIds: orAbsent(listOf(isText)),
  sharedMemory: orAbsent(listOf((_value): _value is unknown => true)),
  tokenBudget: orAbsent(isRecord) as Check<DepartmentPatch['tokenBudget']>,
  color: orAbsent(isText),
  roomletRoomId: orAbsent(orNull(isText)),
  createdAt: orAbsent(isText),
})

const isPromptRequest = recordOf<PromptRequest>({
  tabId: optional(isText) as Check<string>, // its absence is answered by the chat
  requestId: optional(isText) as Check<string>,
  options: recordOf<PromptOptions>({
    prompt: isText,
    model: optional(isText),
    projectPath: optional(isText),
    assistantMode: optional(oneOf('chat', 'code', 'agent')),
    imageAttachments: optional(listOf(recordOf<ChatImageAttachment>({ name: isText, dataUrl: isText }))),
    attachments: optional(listOf(isRecord as Check<never>)),
    place: optional(recordOf<PromptPlace>({ id: isText, after: orNull(isText) })),
    sessionId: optional(isText),
    addDirs: optional(listOf(isText)),
  }),
})

const isPermissionAnswer = recordOf<{ tabId: string; questionId: string; optionId: string }>({
  tabId: isText,
  questionId: isText,
  optionId: isText,
})

/** What may follow the tab. */
const OPTIONAL_TEXTS = Array(4).fill(optional(isText))

const isConversation = recordOf<ChatConversation>({
  id: isText,
  title: optional(isText) as Check<string | null>,
  model: optional(isText) as Check<string | null>,
  createdAt: isNumber,
  updatedAt: isNumber,
  folder: optional(isText),
})

const isMessage = recordOf<Pick<ChatMessageRecord, 'id' | 'role' | 'content' | 'timestamp'>>({
  id: isText,
  role: oneOf('user', 'assistant', 'tool', 'system'),
  content: optional(isText) as Check<string>,
  timestamp: isNumber,
})

const isSessionName = recordOf<{ sessionId: string }>({ sessionId: isText })

const CHANNEL_LOOKS = { name: optional(isText), topic: optional(isText), icon: optional(isText) }

const isNewChannel = recordOf<NewChannel>({
  ...CHANNEL_LOOKS,
  name: isText,
  createdBy: isText,
  initialMemberAgentIds: optional(listOf(isText)),
  orgId: optional(isText),
  divisionId: optional(isText),
  seedKind: optional(oneOf('main', 'division')),
})

const isChannelPost = recordOf<Pick<NewChannelMessage, 'channelId' | 'body' | 'parentMessageId'>>({
  channelId: isText,
  body: isText,
  parentMessageId: optional(isText),
})

const isMessageSelection = recordOf<ChannelMessageSelection>({
  limit: optional(isNumber),
  beforeCreatedAt: optional(isNumber),
  topLevelOnly: optional(isBoolean),
  newestFirst: optional(isBoolean),
})

type Destination<Kind> = Extract<TeamImportDestination, { kind: Kind }>
const GITHUB_ACCESS = { url: isText, token: optional(isText), useStoredToken: optional(isBoolean) }

const isRefresh = recordOf<{ forceRefresh?: boolean }>({ forceRefresh: optional(isBoolean) })
const isPluginInstall = recordOf<PluginInstallRequest>({
  repo: isText,
  pluginName: isText,
  marketplace: isText,
  sourcePath: optional(isText),
  isSkillMd: optional(isBoolean),
  installType: optional(isText),
  repoUrl: optional(isText),
  installCommand: optional(isText),
})

const isApprovalResponse = recordOf<ApprovalResponse>({
  approvalId: isText,
  agentId: isText,
  agentName: isText,
  toolName: isText,
  timestamp: isNumber,
  approved: isBoolean,
})

const TEXT = optional(isText)
const isAgentLooks = recordOf<Parameters<Requests['dori:update-agent-config']>[1]>({
  name: TEXT,
  category: TEXT,
  color: TEXT,
  goal: TEXT,
})
const isAgentPatch = recordOf<AgentPatch>({
  role: TEXT,
  goal: TEXT,
  promptToFollow: TEXT,
  model: TEXT,
  adapterType: optional(oneOf('openai_inprocess', 'claude_local', 'codex_local', 'gemini_local')),
  schedule: TEXT,
  name: TEXT,
  parentAgentId: TEXT,
  sectionId: TEXT,
  agentRole: TEXT,
  workingDirectory: TEXT,
  frequencyMode: TEXT,
  isManager: optional(isBoolean),
  triggers: optional(listOf(isRecord)),
})

const HEADERS = optional(mapOf(isText, isText))
const isMcpServerConfig = either(
  recordOf<McpProgram>({
    transport: oneOf('stdio'),
    command: isText,
    args: optional(listOf(isText)),
    env: HEADERS,
    cwd: optional(isText),
  }),
  recordOf<McpAddress>({
    transport: oneOf('sse', 'streamable-http'),
    url: isText,
    headers: HEADERS,
    authToken: optional(isText),
    postAuthRedirectUrl: optional(isText),
  }),
)
const isNewMcpServer = recordOf<NewCustomMcpServer>({
  name: isText,
  url: isText,
  transport: optional(oneOf('sse', 'streamable-http')),
  oauthClientId: optional(isText),
  oauthClientSecret: optional(isText),
})
const isTestedServer = recordOf<Parameters<Requests['dori:test-mcp-server']>[0]>({ url: isText, headers: HEADERS })

const isConversationOfTexts = listOf(recordOf<ChatMessage>({ role: oneOf('user', 'assistant'), content: isText }))

const CHECKS: { [Channel in keyof (Requests & Messages)]?: ArgumentCheck[] } = {
  // Chat tabs
  'tarvio:create-session': [isText],
  'tarvio:init-session': [isText],
  'tarvio:delete-session': [isText],
  'tarvio:reset-tab-session': [isText],
  'tarvio:close-tab': [isText],
  'tarvio:stop-tab': [isText],
  'tarvio:abort': [isText],
  'tarvio:prompt': [isPromptRequest],
  'tarvio:retry': [isPromptRequest],
  'tarvio:send-message': [isText, optional(isText), optional(isText)],
  'tarvio:restore-session': [
    recordOf<{ tabId: string; sessionId: string; shown?: ShownEnd }>({
      tabId: isText,
      sessionId: isText,
      shown: orAbsent(recordOf<ShownEnd>({ lastPrompt: isText, lastAnswer: isText })),
    }),
  ],
  'tarvio:load-session': [isSessionName],
  'tarvio:list-sessions': [optional(isText)],
  'tarvio:respond-permission': [isPermissionAnswer],

  // Coding CLIs
  'dori:claude-code-start': [isText, ...OPTIONAL_TEXTS, optional(listOf(isText))],
  'dori:claude-code-send': [isText, isText],
  'dori:claude-code-stop': [isText],
  'dori:codex-start': [isText, ...OPTIONAL_TEXTS.slice(1), optional(listOf(isText))],
  'dori:codex-send': [isText, isText, optional(recordOf<{ images: string[] }>({ images: listOf(isText) }))],
  'dori:codex-stop': [isText],
  'dori:gemini-start': [isText, ...OPTIONAL_TEXTS.slice(1), optional(listOf(isText))],
  'dori:gemini-send': [isText, isText, optional(recordOf<{ files?: string[] }>({ files: orAbsent(listOf(isText)) }))],
  'dori:gemini-stop': [isText],
  'dori:ollama-code-start': [isText, ...OPTIONAL_TEXTS, optional(listOf(isText))],
  'dori:ollama-code-send': [isText, isText],
  'dori:claude-daemon-send': [isText, ...OPTIONAL_TEXTS],
  'dori:codex-daemon-send': [isText, ...OPTIONAL_TEXTS],
  'dori:gemini-daemon-send': [isText, ...OPTIONAL_TEXTS],

  // Stored chats
  'tarvio:chat-save-message': [isText, isMessage],
  'tarvio:chat-save-conversation': [isConversation],
  'tarvio:chat-update-conversation-title': [isText, isText],
  'tarvio:chat-delete-conversation': [isText],
  'tarvio:chat-get-messages': [isText, optional(isNumber)],
  'tarvio:chat-get-conversation': [isText],
  'tarvio:chat-list-conversations': [optional(isNumber)],

  // Channels
  'tarvio:channels-create': [isNewChannel],
  'tarvio:channels-list-for-agent': [isText],
  'tarvio:channels-get': [isText],
  'tarvio:channels-update': [isText, recordOf<ChannelPatch>(CHANNEL_LOOKS)],
  'tarvio:channels-delete': [isText, optional(isRecord)],
  'tarvio:channels-add-member': [isText, isText, isText],
  'tarvio:channels-remove-member': [isText, isText],
  'tarvio:channels-list-members': [isText],
  'tarvio:channels-post-message': [isChannelPost],
  'tarvio:channels-list-messages': [isText, optional(isMessageSelection)],
  'tarvio:channels-list-thread': [isText],
  'tarvio:channels-edit-message': [isText, isText],
  'tarvio:channels-delete-message': [isText],
  'tarvio:channels-add-reaction': [
    recordOf<{ messageId: string; emoji: string }>({ messageId: isText, emoji: isText }),
  ],
  'tarvio:channels-remove-reaction': [isText, optional(isText), isText],
  'tarvio:channels-list-reactions': [isText],
  'tarvio:channels-list-channel-reactions': [isText],
  'tarvio:channels-list-deliberations': [isText, optional(isRecord)],
  'tarvio:channels-pause-deliberation': [isText],
  'tarvio:channels-resume-deliberation': [isText],
  'tarvio:channels-close-deliberation': [isText],
  'chat:read-state-mark-channel': [isText],
  'chat:read-state-mark-dm': [isText],
  'dori:agent-events-history': [isText],

  // Agents
  'dori:spawn-agent': [isRecord],
  'dori:execute-agent': [isText, isText],
  'dori:message-agent': [isText, isText],
  'dori:get-webhook-url': [isText],
  'dori:stop-agent': [isText],
  'dori:delete-agent': [isText],
  'dori:respond-approval': [isApprovalResponse],
  'dori:get-agent-transcript': [isText, optional(isTranscriptFilter)],
  'dori:get-agent-run-ledger': [isText],
  'dori:get-agent-task-ledger': [isText],
  'dori:review-agent-task': [isText, isText, oneOf('accept', 'continue', 'cancel'), optional(isText)],
  'dori:get-agent-memory-topics': [isText],
  'dori:get-agent-memory-file': [isText, isText],
  'dori:get-agent-plans': [isText],
  'dori:get-agent-playbook': [isText],
  'dori:get-agent-learning': [isText],
  'dori:clear-agent-learning': [isText],
  'tarvio:set-agent-goal': [isText, isText],
  'tarvio:set-agent-manager': [isText, isBoolean],
  'tarvio:update-agent': [isText, isAgentPatch],
  'dori:update-agent-config': [isText, isAgentLooks],
  'dori:rename-agent': [isText, isText],
  'dori:add-agent-trigger': [isText, isRecord],
  'dori:remove-agent-trigger': [isText, isText],
  'dori:set-agent-sprite': [isText, isText],
  'dori:get-agent-sprite': [isText],
  'tarvio:dashboard-prompt-main': [isText],

  // Skills and procedures of agents
  'tarvio:list-agent-skills': [isText],
  'tarvio:marketplace-fetch': [optional(isRefresh)],
  'tarvio:agent-marketplace-list': [optional(isRefresh)],
  'tarvio:marketplace-install': [isPluginInstall],
  'tarvio:marketplace-uninstall': [recordOf<{ pluginName: string }>({ pluginName: isText })],
  'tarvio:agent-marketplace-validate': [isRecord],
  'tarvio:agent-marketplace-import': [isRecord],
  'tarvio:agent-marketplace-export': [recordOf<{ agentId: string }>({ agentId: isText })],
  'tarvio:agent-marketplace-reimport': [
    recordOf<Parameters<Requests['tarvio:agent-marketplace-reimport']>[0]>({
      agentId: isText,
      useCached: optional(isBoolean),
      githubToken: optional(isText),
      useStoredToken: optional(isBoolean),
    }),
  ],
  'tarvio:agent-github-import': [
    recordOf<GitHubImportRequest>({ ...GITHUB_ACCESS, confirmationTokens: optional(mapOf(isText, isText)) }),
  ],
  'tarvio:agent-github-discover': [recordOf<DiscoveryRequest>({ ...GITHUB_ACCESS, ref: optional(isText) })],
  'tarvio:agent-github-team-import': [
    recordOf<TeamImportRequest>({
      ...GITHUB_ACCESS,
      ref: optional(isText),
      selectedAgentIds: listOf(isText),
      destination: either(
        recordOf<Destination<'existing-department'>>({ kind: oneOf('existing-department'), departmentId: isText }),
        either(
          recordOf<Destination<'create-named'>>({ kind: oneOf('create-named'), name: isText }),
          recordOf<Destination<'create-from-folders'>>({ kind: oneOf('create-from-folders') }),
        ),
      ),
    }),
  ],
  'tarvio:settings-github-token-set': [recordOf<{ token: string }>({ token: isText })],
  'tarvio:likes-toggle': [recordOf<{ itemId: string }>({ itemId: isText })],
  'skills:invoke': [isText, optional(isText)],
  'skills:propagate': [isText],
  'tarvio:add-agent-skill': [isText, isText, isText],
  'tarvio:update-agent-skill': [isText, isText, isText],
  'tarvio:remove-agent-skill': [isText, isText],
  'skill-evolution:list-recent-changes': [isText, optional(isNumber)],
  'skill-evolution:get-skill-history': [isText, isText],
  'skill-evolution:rollback': [isText, isText],
  'skill-evolution:guarded-write': [isText, isText, optional(isText), optional(isText), optional(isText)],
  'dori:sop-list': [isText],
  'dori:sop-get': [isText, isText],
  'dori:sop-create': [isText, isText, isText],
  'dori:sop-update': [isText, isText, isText],
  'dori:sop-delete': [isText, isText],

  // What models did with the desktop and browsers
  'dori:list-cua-traces': [optional(isNumber)],
  'dori:get-agent-cua-traces': [isText, optional(isNumber)],
  'dori:get-agent-cua-trace-analytics': [isText, optional(isNumber)],
  'dori:get-cua-trace': [isText],
  'dori:get-cua-trace-analytics': [optional(isNumber)],

  // The user's own browser
  'dori:chrome-read-tab': [isNumber],
  'dori:chrome-screenshot-tab': [isNumber],
  'dori:save-screenshot-temp': [isText],

  // Orbs
  'tarvio:design-orb': [isConversationOfTexts],
  'tarvio:generate-orb': [isConversationOfTexts, isText],
  'tarvio:end-orb-order': [isText],
  'tarvio:find-free-orb-id': [isText],
  'tarvio:uninstall-orb': [isText],
  'tarvio:get-orb-panel': [isText],
  'tarvio:get-orb-icon': [isText],
  'tarvio:read-orb-files': [isText],
  'tarvio:write-orb-file': [isText, isText, isText],
  'tarvio:orb-bridge': [isText, isText, isText],
  'tarvio:orb-storage-get': [isText, isText],
  'tarvio:orb-storage-set': [isText, isText, isText],

  // The organisation
  'dori:save-agent-board': [isBoardConfig],
  'dori:add-board-column': [isText],
  'dori:rename-board-column': [isText, isText],
  'dori:remove-board-column': [isText],
  'dori:move-agent-in-board': [isText, isText, isNumber],
  'dori:create-section': [isText],
  'dori:update-section': [
    isText,
    recordOf<SectionPatch>({
      name: orAbsent(isText),
      powerups: orAbsent(isRecord) as Check<SectionPatch['powerups']>,
      agentIds: orAbsent(listOf(isText)),
    }),
  ],
  'dori:delete-section': [isText],
  'dori:move-agent-to-section': [isText, isText],
  'dori:create-division': [isText, optional(isText), optional(isRecord)],
  'dori:rename-division': [isText, isText],
  'dori:delete-division': [isText, optional(isRecord)],
  'dori:create-department-in-division': [isText, isText],
  'dori:move-department-to-division': [isText, isText],
  'dori:orgboard-assign-manager': [isText, isText, orNull(isText), optional(isText)],
  'dori:orgboard-reorder-dept-workers': [isText, listOf(isText)],
  'dori:orgboard-set-dept-worker-layout': [isText, isText],
  'dori:create-org': [isText, optional(isText)],
  'dori:rename-org': [isText, isText],
  'dori:delete-org': [isText],
  'dori:move-agent-to-org': [isText, isText],
  'dori:set-brain-active-org': [optional(isText)],
  'dori:department-create': [
    recordOf<NewDepartment>({ name: isText, description: orAbsent(isText), color: orAbsent(isText) }),
  ],
  'dori:department-update': [isText, isDepartmentPatch],
  'dori:department-delete': [isText],
  'dori:department-assign-agent': [isText, isText, isText],
  'dori:department-remove-agent': [isText, isText],
  'dori:department-get-for-agent': [isText],

  // Deliveries
  'dori:list-deliveries': [optional(isDeliveryFilter)],
  'dori:list-pending-reviews': [optional(isRecord)],
  'dori:archive-delivery': [isText],
  'dori:unarchive-delivery': [isText],
  'dori:archive-deliveries-bulk': [optional(listOf(isText))],
  'dori:unarchive-deliveries-bulk': [optional(listOf(isText))],
  'dori:star-delivery': [isText, isBoolean],
  'dori:mark-delivery-read': [isText],
  'dori:mark-all-deliveries-read-for-agent': [isText],
  'dori:mark-delivery-agent-read': [isText],
  'dori:dismiss-delivery': [isText],
  'dori:delete-delivery': [isText],
  'dori:review-delivery-approve': [isUserReview],
  'dori:review-delivery-reject': [isUserReview],
  'dori:review-delivery-pass-through': [isUserReview],
  'dori:subscriptions:list': [optional(isRecord)],
  'dori:subscriptions:create': [optional(isRecord)],
  'dori:subscriptions:cancel': [either(isText, isRecord)],
  'dori:delivery-attach-add': [isText, isAttachedFile],
  'dori:delivery-attach-remove': [isText, isText],
  'dori:delivery-attach-list-for': [isText],
  'dori:delivery-attach-read': [isText, isText],
  'dori:delivery-attach-thumbnail': [isText, isText],
  'dori:delivery-attach-save-as': [isText, isText, isText],
  'dori:delivery-attach-clone-from': [isForward],
  'dori:delivery-compose-send': [isComposedDelivery],

  // Files of the agents
  'tarvio:agent-fs-list-dir': [isText, isText],
  'tarvio:agent-fs-read-file': [isText, isText],
  'tarvio:agent-fs-read-file-base64': [isText, isText],
  'tarvio:agent-fs-write-file': [isText, isText, isText, optional(isText)],
  'tarvio:agent-fs-write-file-bytes': [isText, isText, isBytes],
  'tarvio:agent-fs-create-dir': [isText, isText],
  'tarvio:agent-fs-delete': [isText, isText],
  'tarvio:agent-fs-rename': [isText, isText, isText],
  'tarvio:agent-fs-pick-and-copy': [isText, isText],

  // Memories
  'dori:import-memory-text': [isText],
  'dori:memory-write': [isText, isText],
  'dori:memory-search': [isText],
  'tarvio:memory-graph': [optional(recordOf<{ scope?: MemoryScope }>({ scope: optional(isMemoryScope) }))],

  // Connected services
  'tarvio:open-connector-oauth': [isText],
  'tarvio:disconnect-connector': [isText],
  'pipedream:disconnect': [isText],

  // Messaging from outside
  'daemon:connector-start': [isText],
  'daemon:connector-stop': [isText],
  'daemon:connector-reconnect': [isText],
  'daemon:pairing-approve': [isText],
  'daemon:pairing-verify': [isText, isText],
  'daemon:pairing-block': [isText],
  'daemon:peer-forget': [isText],
  'daemon:save-telegram-token': [isText],
  'daemon:save-slack-tokens': [isText, isText],
  'daemon:upsert-slack-workspace-peer': [
    recordOf<{ teamId: string; teamName: string }>({ teamId: isText, teamName: isText }),
  ],
  'worker:poll-oauth-result': [isText],
  'worker:composio-connect': [isText, isText],
  'worker:composio-complete': [isText, isText],

  // MCP servers
  'tarvio:mcp-connect': [isText, isMcpServerConfig],
  'tarvio:mcp-disconnect': [isText],
  'tarvio:mcp-forget-auth': [isText],
  'tarvio:mcp-get-state': [isText],
  'tarvio:mcp-status-get': [isText],
  'tarvio:mcp-retry': [isText],
  'tarvio:mcp-self-test': [isText],
  'tarvio:custom-mcp-add': [isNewMcpServer],
  'tarvio:custom-mcp-delete': [isText],
  'tarvio:featured-open-setup': [isText],
  'tarvio:featured-add': [recordOf<{ id: string; mcpUrl?: string }>({ id: isText, mcpUrl: optional(isText) })],
  'dori:test-mcp-server': [isTestedServer],

  // Models
  'dori:add-provider-key': [isText, isText],
  'dori:remove-provider-key': [isText],
  'dori:save-selected-model': [isText],
  'model:pull': [isText],
  'model:delete': [isText],
  'tarvio:custom-api-test': [isRecord],
  'tarvio:custom-api-discover-models': [isRecord],
  'tarvio:custom-api-delete': [isText],
  'dori:get-usage-entries': [optional(isNumber)],
  'tarvio:telemetry-get-agent-tokens': [isText],
  'tarvio:telemetry-export-agent-tokens-csv': [isText],

  // The cloud
  'sync:answer-run-due': [isText, isNumber, isBoolean],

  // The agents' browsers
  'tarvio:eb-create': [isText, isText],
  'tarvio:eb-destroy': [isText],
  'tarvio:eb-show': [isText],
  'tarvio:eb-get-state': [isText],
  'tarvio:eb-set-control': [isText, oneOf('agent', 'user')],
  'tarvio:eb-navigate-url': [isText, isText],
  'tarvio:eb-go-back': [isText],
  'tarvio:eb-go-forward': [isText],
  'tarvio:eb-do-reload': [isText],
  'tarvio:eb-new-tab': [isText, optional(isText)],
  'tarvio:eb-switch-tab': [isText, isText],
  'tarvio:eb-close-tab': [isText, isText],
  'tarvio:eb-reorder-tabs': [isText, listOf(isText)],
  'tarvio:eb-thumbnail': [isText],
  'tarvio:eb-get-frame': [isText, optional(isNumber)],
  'tarvio:eb-subscribe-frames': [isText],
  'tarvio:eb-unsubscribe-frames': [isText],
  'tarvio:eb-send-input': [isText, isBrowserInput],
  'browser:issue-confirmation-token': [isConfirmationAnswer],
  'browser:cancel-confirmation': [isConfirmationAnswer],
  'tarvio:br-list-runs': [isText],
  'tarvio:br-get-run': [isText, isText],
  'tarvio:br-get-screenshot': [isText, isText],

  // The desktop
  'tarvio:open-external': [isText],
  'tarvio:open-file': [isText],
  'tarvio:paste-image': [isText],
  'tarvio:text-to-speech': [isText],
  'tarvio:transcribe-audio': [isText],
  'dori:check-attachment-support': [optional(isText)],
  'dori:extract-file-text': [isText],
  'dori:read-image-as-dataurl': [isText],
  'auth:notify-signed-in': [isRecord],
  'update:set-auto-enabled': [isBoolean],
  'auto-launch:set': [isBoolean],
  'tarvio:set-ignore-mouse-events': [isBoolean],
  'tarvio:report-content-bounds': [
    recordOf<ContentBounds>({ x: isNumber, y: isNumber, width: isNumber, height: isNumber }),
  ],
}

/** Answers a sentence for whoever sent them; null when they can be used. */
export function findArgumentFault(channel: string, args: unknown[]): string | null {
  const checks = CHECKS[channel as keyof typeof CHECKS] ?? []
  const refused = checks.findIndex((check, index) => !check(args[index]))
  return refused < 0 ? null : `'${channel}' cannot use what it was sent as argument ${refused + 1}`
}
