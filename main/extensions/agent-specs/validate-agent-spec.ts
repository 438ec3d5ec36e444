/** A spec comes from a file or from the web. What is wrong with it is found before anything is made from it. */
import { AGENT_SPEC_FORMAT, type AgentSpec, type AgentSpecValidation } from '../../../window-bridge/agent-specs.ts'
import { connectorsMatch } from '../../../window-bridge/connector-names.ts'
import { isRecord, isText, listOf } from '../../../window-bridge/shapes.ts'

/**
 * Optional fields: undefined and null pass, while any other value must be a text. `name` and
 * `role` are checked apart, as they must be there and not blank.
 */
const TEXTS = ['description', 'author', 'version', 'department', 'goal', 'systemPrompt', 'schedule'] as const
const LISTS = ['tools', 'tags'] as const

/**
 * Gathers all errors in one go, so that the importer can show them together. A missing connector
 * isn't an error: with none connected, a spec that requires 'gsheets' and 'hubspot' gives both as
 * missing and `ok` false, yet `errors` stays empty. The importer reads the two lists, not `ok`,
 * and can so go on when missing connectors are allowed.
 */
export function validateAgentSpec(spec: unknown, connectedConnectorIds: readonly string[]): AgentSpecValidation {
  if (!isRecord(spec)) return { ok: false, missingConnectors: [], errors: ['Invalid agent config.'] }
  const { format, name, role, requiredConnectors } = spec
  // A check that passes leaves false in the list, which the filter at the end drops.
  const errors = [
    format !== AGENT_SPEC_FORMAT &&
      `Unsupported config format: ${format || '(missing)'}. Expected "${AGENT_SPEC_FORMAT}".`,
    isBlank(name) && 'Agent name is required.',
    isBlank(role) && 'Agent role is required.',
    ...TEXTS.map((field) => !isAbsent(spec[field]) && !isText(spec[field]) && `The agent's ${field} must be a text.`),
    ...LISTS.map((field) => !isAbsent(spec[field]) && !isTexts(spec[field]) && `The agent's ${field} must be texts.`),
    !isAbsent(spec.tokenBudget) && !isRecord(spec.tokenBudget) && 'Budget must be a positive number of tokens.',
  ].filter(isText)
  const required = Array.isArray(requiredConnectors) ? requiredConnectors.filter(isText) : []
  const missingConnectors = required.filter(
    (id) => !connectedConnectorIds.some((connected) => connectorsMatch(connected, id)),
  )
  return { ok: errors.length === 0 && missingConnectors.length === 0, missingConnectors, errors }
}

/** For a spec without errors: as JSON has it, null stands for what is absent. */
export function withoutNulls(spec: AgentSpec): AgentSpec {
  // Looks at the top level only: { name: 'A', goal: null } becomes { name: 'A' }, but a null
  // within `tokenBudget` stays. The importer compares `goal` and `schedule` with undefined, so a
  // null left here would reach the plan.
  return Object.fromEntries(Object.entries(spec).filter(([, value]) => value !== null)) as AgentSpec
}

const isTexts = listOf(isText)

function isBlank(value: unknown): boolean {
  return !isText(value) || value.trim() === ''
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null
}
