/** The divisions and departments with which an organisation begins, in the order in which the board shows them. */
import type { DivisionLead } from './organisation.ts'

/**
 * The slot must be written in the form that normalizeSlotName produces, lower case with
 * underscores, because matching compares it as it stands. The name is free text and is normalized
 * first.
 */
export type TemplateSlot = { slot: string; name: string }
/**
 * A null leadId marks a division that begins without a lead, as Leadership does. Departments have
 * no lead of their own here.
 */
export type TemplateDivision = TemplateSlot & { leadId: DivisionLead | null; departments: TemplateSlot[] }
export type OrgTemplate = { id: string; divisions: TemplateDivision[] }

/**
 * Words recur at different levels: "delivery" is the lead of three divisions and also a department
 * slot in Production, so a slot is not an id to search for across the whole template.
 */
export const STANDARD_AGENT_ORG_TEMPLATE: OrgTemplate = {
  id: 'standard_agent_org',
  divisions: [
    {
      slot: 'leadership',
      name: 'Leadership',
      leadId: null,
      departments: [
        { slot: 'vision', name: 'Vision' },
        { slot: 'office_of_owner', name: 'Office of Owner' },
        { slot: 'coordination', name: 'Coordination' },
      ],
    },
    {
      slot: 'operations',
      name: 'Operations',
      leadId: 'strategy',
      departments: [
        { slot: 'roster_roles', name: 'Roster & Roles' },
        { slot: 'communications', name: 'Communications' },
        { slot: 'safety_standards', name: 'Safety & Standards' },
      ],
    },
    {
      slot: 'marketing',
      name: 'Marketing',
      leadId: 'strategy',
      departments: [
        { slot: 'promotion', name: 'Promotion' },
        { slot: 'publications', name: 'Publications' },
        { slot: 'registration', name: 'Registration' },
      ],
    },
    {
      slot: 'finance',
      name: 'Finance',
      leadId: 'strategy',
      departments: [
        { slot: 'income', name: 'Income' },
        { slot: 'disbursements', name: 'Disbursements' },
        { slot: 'records', name: 'Records' },
      ],
    },
    {
      slot: 'production',
      name: 'Production',
      leadId: 'delivery',
      departments: [
        { slot: 'services', name: 'Services' },
        { slot: 'training', name: 'Training' },
        { slot: 'delivery', name: 'Delivery' },
      ],
    },
    {
      slot: 'quality',
      name: 'Quality',
      leadId: 'delivery',
      departments: [
        { slot: 'review', name: 'Review' },
        { slot: 'correction', name: 'Correction' },
        { slot: 'certification', name: 'Certification' },
      ],
    },
    {
      slot: 'public',
      name: 'Public',
      leadId: 'delivery',
      departments: [
        { slot: 'reception', name: 'Reception' },
        { slot: 'servicing', name: 'Servicing' },
        { slot: 'information', name: 'Information' },
      ],
    },
  ],
}

/** "Roster & Roles" becomes `roster_and_roles`. */
function normalizeSlotName(text: string): string {
  // The order matters. Lower case comes first because the pattern keeps only a-z and 0-9, and "&"
  // is spelled out before that pattern would swallow it. "Roster & Roles" turns into "roster  and
  // roles", whose double spaces then shrink to one. Trimming before the last step prevents
  // underscores at the ends. Letters outside a-z act as separators.
  return text
    .toLowerCase()
    .replaceAll('&', ' and ')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .replaceAll(' ', '_')
}

/**
 * Either form will do: "Roster Roles" matches the slot roster_roles, and "roster and roles"
 * matches the normalized display name.
 */
export function matchesTemplateSlot(name: string, { slot, name: templateName }: TemplateSlot): boolean {
  const normalized = normalizeSlotName(name)
  // A name made up of signs such as "---" normalizes to nothing and is refused outright.
  return normalized !== '' && (normalized === slot || normalized === normalizeSlotName(templateName))
}
