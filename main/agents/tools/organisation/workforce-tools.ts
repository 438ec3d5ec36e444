/** Agents make and change others, and arrange the lists in which they are shown. */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentPlacement } from '../../../organisation/agent-placement.ts'
import type { OrgChartOperations } from '../../../organisation/org-chart-operations.ts'
import { GENERAL_SECTION_ID, type Sections } from '../../../organisation/sections.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import { noteOnUpdate, noteOtherModel } from '../../manager/record/loose-requests.ts'
import { type AgentToolPatch, noteMissingUpstreams } from '../../manager/record/update-agent.ts'
import { resolveProjectFolder } from '../../project-folder.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { isPathInside } from '../files/path-inside.ts'
import { findAgent } from '../team/find-agent.ts'
import { tellingFailures } from '../telling-failures.ts'
import type { AgentToolName } from '../tool-table.ts'
import { checkAgentFields, checkNewAgent } from './agent-fields.ts'

type Dependencies = {
  agentManager: AgentManager
  agentSections: AgentPlacement
  sections: Sections
  orgChartOperations: OrgChartOperations
}

/**
 * Creating and updating go the same way: check the texts, read the patch, ask the user about the
 * folder, and only then write. A failure in any of the first steps thus leaves nothing half done.
 * Expected refusals are returned as error results, others are thrown and told to the agent by
 * tellingFailures.
 */
export function createWorkforceTools(dependencies: Dependencies) {
  const { agentManager, agentSections, sections, orgChartOperations } = dependencies
  const noteMissing = ({ wakeOnAgents }: AgentToolPatch, agent: AgentConfig) =>
    noteMissingUpstreams(wakeOnAgents, agent, agentManager.agents)

  return {
    create_agent: tellingFailures(async (params, setting) => {
      const { parts } = setting
      checkNewAgent(params)
      // readPatch drops a blank name or role, but a new agent needs both as texts, so they are set
      // again after the spread.
      const request = { ...readPatch(params), name: textOf(params['name']), role: textOf(params['role']) }
      // Throws when the user refuses, so it has to come before the agent exists. The request holds
      // no workspace, as a new agent has no folder yet; only those of the calling run can spare
      // the question.
      await requireFolder('create_agent', request, setting)
      const department = textOf(params['department'])
      const agent = await agentManager.createNewAgent(parts.agent.config.id, { ...request, department })
      return `Created agent "${agent.name}" (${agent.id}).${noteOtherModel(request.model, agent)}${noteMissing(request, agent)}`
    }),

    update_agent: tellingFailures(async (params, setting) => {
      const { parts } = setting
      checkAgentFields(params)
      const found = findAgent(params['agentName'], parts.agent.config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      const { id, name, workspace } = found.agent
      const patch = readPatch(params)
      // The current name stands after the patch, so the user is asked about the agent under the
      // name that they know, even if this call renames it. Its present workspace goes along, since
      // a folder inside that one gives it nothing new.
      await requireFolder('update_agent', { ...patch, name, workspace }, setting)
      const { records } = agentManager
      // Returns the names of the fields that really changed, which can be more than were sent: a
      // new model may bring a new adapterType. An empty patch gives an empty list and the answer
      // "no changes".
      const changes = records.updateAgent(id, records.normalizeAgentUpdates(id, patch), parts.agent.config)
      const note = noteOnUpdate(patch, id, agentManager) + noteMissing(patch, found.agent)
      return `Updated agent "${params['agentName']}": ${changes.join(', ') || 'no changes'}.${note}`
    }),

    move_agent_to_department: tellingFailures(({ agentName, department }, { parts }) => {
      const found = findAgent(agentName, parts.agent.config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      // The organisation is that of the agent that moves, not of the one that calls, so a move by
      // name never takes an agent out of its own organisation.
      const { id, orgId } = found.agent
      const [section] = agentSections.findSectionsByName(textOf(department), orgId || DEFAULT_ORG_ID)
      if (!section) return toolErrorResult(`Department "${department}" not found`)
      agentSections.moveAgentToSection(id, section.id)
      return `Moved agent "${agentName}" to department "${department}".`
    }),

    list_departments() {
      // A section can hold an id for which no agent is loaded; it is listed as "unknown" with that
      // id rather than failing the whole list.
      const nameOf = (id: string) => agentManager.agents.get(id)?.config.name ?? 'unknown'
      const lines = sections.getSections().map(({ id, name, agentIds }) => {
        const agents = agentIds.map((agentId) => `${nameOf(agentId)} (${agentId})`)
        return `- ${name} (${id}) | agents: ${agents.join(', ') || '(empty)'}`
      })
      return lines.join('\n')
    },

    create_department: tellingFailures((params) => {
      const wanted = textOf(params['name'])
      if (!wanted.trim()) return toolErrorResult('Department name required')
      const { id, name } = sections.createSection(wanted)
      return `Created department "${name}" (${id}).`
    }),

    delete_department: tellingFailures(({ department }, { parts }) => {
      const orgId = parts.agent.config.orgId || DEFAULT_ORG_ID
      // An exact id goes before any name. That makes the refusal for namesakes below useful: the
      // agent repeats the call with one of the ids and gets exactly that section. Both lookups
      // stay within the caller's organisation.
      const byId = agentSections.listSectionsOf(orgId).filter(({ id }) => id === department)
      const found = byId.length > 0 ? byId : agentSections.findSectionsByName(textOf(department), orgId)
      const [section, another] = found
      if (!section) return toolErrorResult(`Department "${department}" not found`)
      // The general section is let through even if it has namesakes: deleting it fails anyway,
      // with an answer that says why, whereas a list of ids would invite the agent to try again.
      if (another && section.id !== GENERAL_SECTION_ID) {
        const ids = found.map(({ id }) => id).join(', ')
        return toolErrorResult(`Several are called "${department}": ${ids}. Give the id in place of the name.`)
      }
      orgChartOperations.deleteSection(section.id)
      // deleteSection leaves a division in place without throwing, so only looking again tells
      // whether the section is gone. Without this the agent would read that "Marketing" was
      // deleted.
      if (sections.getSection(section.id)) return toolErrorResult(`"${department}" is a division, which stays`)
      return `Deleted department "${department}". Agents moved to General.`
    }),
  } satisfies AgentToolExecutors
}

/**
 * The agent as it is now, with the folder that is wanted for it.
 */
type Worker = Pick<AgentConfig, 'name' | 'workspace'> & Pick<AgentToolPatch, 'workingDirectory'>

/** In its folder an agent reads and writes unasked. So only the user gives it, or one that it makes, a folder further out. */
async function requireFolder(
  toolName: AgentToolName,
  { name, workspace, workingDirectory = '' }: Worker,
  setting: ToolSetting,
): Promise<void> {
  // Resolved in the same way as a folder already stored in a config, so that both sides of the
  // comparison have the same form. A blank wish gives no folder and ends the matter below.
  const folder = resolveProjectFolder({ workspace: { projectPath: workingDirectory } })
  // Folders that are already open to the calling run or to the agent concerned. If one of them is
  // /work, then /work/app is given unasked, but / needs the user's consent.
  const reached = [setting.currentCwd, setting.workspaceDir, resolveProjectFolder({ workspace })]
  if (!folder || reached.some((own) => own && isPathInside(own, folder))) return
  // The run waits here for the user. Consent gives nothing back, a refusal gives its wording:
  // "denied by user" becomes "Working directory denied by user."
  const refusal = await setting.requestApproval({
    toolName,
    toolDescription: `Let the agent "${name}" read and change the files in ${folder}`,
    parameters: { agentName: name, workingDirectory: folder },
  })
  if (refusal) throw new Error(`Working directory ${refusal}.`)
}

/** No agent can do without them. Some models send an empty text for all that they leave as it is. */
const NEVER_EMPTY = ['name', 'role', 'model']

/** Only what was given: an empty text clears any other field. */
function readPatch(params: Record<string, unknown>): AgentToolPatch {
  // Naming the fields one by one keeps others, such as agentName and department, out of the patch.
  // The cast is for the compiler only and converts no value.
  const { role, goal, model, schedule, name, isManager, wakeOnAgents, workingDirectory } = params as AgentToolPatch
  const patch = { role, goal, model, schedule, name, isManager, wakeOnAgents, workingDirectory }
  // With { role: ' ', goal: '', isManager: false, wakeOnAgents: [] } only the role is dropped. The
  // rest is kept, because a field outside NEVER_EMPTY counts as given unless it is undefined.
  const isGiven = ([field, value]: [string, unknown]) =>
    value !== undefined && (textOf(value).trim() !== '' || !NEVER_EMPTY.includes(field))
  return Object.fromEntries(Object.entries(patch).filter(isGiven))
}
