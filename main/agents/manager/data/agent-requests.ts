/** The pages' requests about agents. Those that come while the agents are loaded are answered when all are there. */
import type { AgentPatch } from '../../../../window-bridge/agent-data.ts'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber } from '../../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../../window-bridge/sync.ts'
import type { AccountProfiles } from '../../../app/accounts/account-profiles.ts'
import type { PageCallRegistry } from '../../../app/page-calls.ts'
import type { SideBackends } from '../../../app/side-backends.ts'
import type { TarvioEngine } from '../../../engine/index.ts'
import { isPortForeign, OFFICE_PORT } from '../../../own-port.ts'
import type { AgentTrigger } from '../../agent-config.ts'
import { requireAnswer } from '../../runtime/run/require-answer.ts'
import type { AgentManager } from '../agent-manager.ts'
import type { AgentSections } from '../organisation.ts'
import type { AgentUpdatePatch } from '../record/update-agent.ts'
import { getWebhookUrlForAgent } from '../triggers/agent-triggers.ts'
import type { RunsElsewhere } from '../triggers/runs-elsewhere.ts'
import type { AgentSprites } from './agent-sprites.ts'
import { answerWhenLoaded } from './answer-when-loaded.ts'
import { appendApprovalLog } from './approvals-log.ts'
import { spawnAgent } from './spawn-agent.ts'

const CLEARABLE = ['goal', 'schedule', 'parentAgentId', 'workingDirectory']
const SUCCESS = { success: true } as const

type Dependencies = {
  agentManager: AgentManager
  agentSections: AgentSections
  agentSprites: AgentSprites
  runsElsewhere: RunsElsewhere
  sideBackends: Pick<SideBackends, 'openOffice'>
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  tarvioEngine: Pick<TarvioEngine, 'getFirstTabId' | 'getTabModel' | 'sendMessage'>
  showOverlay: () => void
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export function answerAgentRequests(
  { answer: answerAtOnce, answerWindow }: Pick<PageCallRegistry, 'answer' | 'answerWindow'>,
  dependencies: Dependencies,
): void {
  const { agentManager, agentSections, agentSprites, runsElsewhere, sideBackends, accounts, tarvioEngine, now } =
    dependencies
  const { records, data } = agentManager
  const answer = answerWhenLoaded(answerAtOnce, agentManager)

  // ---- runs
  answerWindow('dori:list-agents', async (from) => {
    await agentManager.whenLoaded()
    agentManager.userInbox.tellWindow(from)
    return agentManager.listAgents()
  })
  answer('tarvio:list-unreadable-agents', () => [...agentManager.agents.unreadable.values()])
  answer('dori:spawn-agent', (request) =>
    spawnAgent(request, {
      ...dependencies,
      findSectionByName: (name) => agentSections.ensureSection(name).id,
    }),
  )
  answer('dori:execute-agent', async (agentId, task) => {
    const metadata = { publishDelivery: true, manualRun: true }
    return outcome(async () => {
      const run = await agentManager.executeAgent(agentId, task, { source: 'direct', requestedBy: 'user', metadata })
      const { output, tokensUsed } = requireAnswer(run)
      return { output, tokensUsed }
    })
  })
  answer('dori:message-agent', async (agentId, text) => {
    const { output } = await agentManager.userMessages.messageAgent(agentId, text)
    return { output }
  })
  answer('dori:get-webhook-url', getWebhookUrlForAgent)
  answer('dori:stop-agent', (agentId) => {
    agentManager.stopAgent(agentId)
    return SUCCESS
  })
  answer('dori:delete-agent', (agentId) => {
    agentManager.deleteAgent(agentId)
    return SUCCESS
  })
  answer('dori:respond-approval', (response) => {
    agentManager.resolveApproval(response.approvalId, response.approved)
    appendApprovalLog(accounts.getAccountTarvioPath('logs', 'approvals.jsonl'), response, now())
    return SUCCESS
  })

  // ---- what there is to know of one
  answer('dori:get-agent-transcript', (agentId, filter) => data.getTranscript(agentId, filter ?? undefined))
  answer('dori:get-agent-run-ledger', (agentId, limit) => agentManager.getRunLedger(agentId, numberOrNone(limit)))
  answer('dori:get-agent-task-ledger', (agentId, limit) => data.getTaskLedger(agentId, numberOrNone(limit)))
  answer('dori:review-agent-task', (...decision) => data.reviewAgentTask(...decision))
  answer('dori:get-agent-memory-topics', (agentId) => data.getMemoryTopics(agentId))
  answer('dori:get-agent-memory-file', (agentId, filename) => data.getMemoryFile(agentId, filename))
  answer('dori:get-agent-plans', (agentId, limit) => data.getPlans(agentId, numberOrNone(limit)))
  answer('dori:get-agent-playbook', (agentId) => data.getPlaybook(agentId))
  answer('dori:get-agent-learning', (agentId) => data.getAgentLearning(agentId))
  answer('dori:clear-agent-learning', (agentId) => data.clearAgentLearning(agentId))

  // ---- changing one
  answer('tarvio:set-agent-goal', (agentId, goal) => records.updateAgentConfig(agentId, { goal }))
  answer('tarvio:set-agent-manager', (agentId, isManager) => records.setAgentAsManager(agentId, isManager))
  answer('tarvio:update-agent', (agentId, patch) =>
    outcome(() => ({ changed: records.updateAgent(agentId, readPatch(patch)) })),
  )
  answer('dori:update-agent-config', (agentId, changes) => void records.updateAgentConfig(agentId, changes))
  answer('dori:rename-agent', (agentId, name) =>
    outcome(() => {
      records.renameAgent(agentId, name)
      return {}
    }),
  )
  answer('dori:add-agent-trigger', (agentId, trigger) => done(() => data.addTrigger(agentId, trigger as AgentTrigger)))
  answer('dori:remove-agent-trigger', (agentId, triggerId) => done(() => data.removeTrigger(agentId, triggerId)))

  // ---- sprites
  answer('dori:set-agent-sprite', (agentId, spriteName) => {
    agentSprites.setAgentSprite(agentId, spriteName)
    return SUCCESS
  })
  answer('dori:get-agent-sprite', (agentId) => agentSprites.getAgentSprite(agentId))
  answer('dori:get-sprite-map', () => agentSprites.getSpriteMap())
  answer('dori:get-sprite-profile', (spriteName) => agentSprites.getSpriteProfile(spriteName))
  answer('office:is-foreign', async () => {
    await sideBackends.openOffice()
    return isPortForeign(OFFICE_PORT)
  })

  // ---- the cloud
  answer('sync:get-all-agents-for-migration', () => records.getAllAgentsForMigration())
  answer('sync:apply-agent', (row, wasSentFromHere) => {
    const { ok } = records.applyAgentFromCloud(row, wasSentFromHere)
    return { ok, agent: ok ? records.getSyncRow((row as AgentSyncRow).agent_id) : undefined }
  })
  answerAtOnce('sync:answer-run-due', (agentId, slot, isFirst) => runsElsewhere.answer(agentId, slot, isFirst))

  answerAtOnce('tarvio:dashboard-prompt-main', async (text) => {
    const tabId = tarvioEngine.getFirstTabId()
    if (!tabId) return { success: false, error: 'No active main chat tab. Open the orb first.' }
    return outcome(async () => {
      await tarvioEngine.sendMessage({ text, tabId, model: tarvioEngine.getTabModel(tabId) ?? undefined })
      dependencies.showOverlay()
    })
  })
}

/** Pages send null where they have nothing: it clears what may be empty, and leaves the rest as it is. */
function readPatch(patch: AgentPatch): AgentUpdatePatch {
  const given = Object.entries(patch).flatMap(([name, value]) =>
    value !== null ? [[name, value]] : CLEARABLE.includes(name) ? [[name, '']] : [],
  )
  return Object.fromEntries(given) as AgentUpdatePatch
}

function done(work: () => void) {
  return outcome(() => {
    work()
    return {}
  })
}

async function outcome<Value extends object = object>(work: () => Value | Promise<Value>) {
  try {
    return { ...SUCCESS, ...(await work()) }
  } catch (error) {
    return { success: false as const, error: errorMessage(error) }
  }
}

function numberOrNone(limit: unknown): number | undefined {
  return isNumber(limit) ? limit : undefined
}
