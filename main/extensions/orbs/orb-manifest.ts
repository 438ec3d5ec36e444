/** What an orb says of itself, as it is stored and as a model writes it. */
import type { GeneratedOrb, OrbManifest, OrbTool } from '../../../window-bridge/orbs.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

/**
 * Turns loose JSON into an orb whose parts the app can rely on being there. parseGeneratedOrb
 * picks out the page and the icon and leaves the manifest to validateOrbManifest, which insists on
 * the required texts and fills in the optional parts. Both throw instead of returning half an orb.
 */
export type ParsedOrb = { manifest: OrbManifest; panelHtml: string; iconSvg: string }

const REQUIRED = ['id', 'name', 'version', 'description', 'author', 'icon', 'category'] as const
const NOTHING_GRANTED = {
  screen_access: false,
  network_domains: [],
  connector_access: [],
  storage: true,
  browser_access: false,
  database: false,
  ml_access: false,
  cron_access: false,
}

/** Throws the errors of a failed JSON parse: to the user they all mean that the model's answer was no orb. */
export function validateOrbManifest(value: unknown): OrbManifest {
  if (!isRecord(value)) throw new SyntaxError('Generated orb is missing a manifest')
  // Numbers don't count as text: a version of 1 fails, '1' passes.
  if (REQUIRED.some((field) => !isText(value[field]) || !value[field])) {
    throw new SyntaxError('Generated orb manifest is incomplete')
  }
  const { panel, tools, settings, permissions } = value
  // Unknown fields are kept, as the whole value is spread first. A panel of { width: 300 } only
  // gains the file 'panel.html', while a missing one gets the full default. Given permissions
  // aren't merged with NOTHING_GRANTED.
  return {
    ...(value as Pick<OrbManifest, (typeof REQUIRED)[number]>),
    panel: isRecord(panel)
      ? { ...panel, file: isText(panel.file) && panel.file ? panel.file : 'panel.html' }
      : { file: 'panel.html', width: 400, height: 500 },
    tools: Array.isArray(tools) ? (tools.filter(isRecord) as OrbTool[]) : [],
    settings: isRecord(settings) ? settings : { fields: [] },
    permissions: isRecord(permissions) ? permissions : NOTHING_GRANTED,
  }
}

export function parseGeneratedOrb(value: unknown): ParsedOrb {
  if (!isRecord(value)) throw new SyntaxError('Model returned an empty orb specification')
  const { panelHtml, panel_html, iconSvg, icon_svg, manifest } = value as GeneratedOrb
  // Models use either spelling; the first one wins when both are there.
  const panel = panelHtml ?? panel_html
  const icon = iconSvg ?? icon_svg
  if (!isText(panel) || !isText(icon)) throw new SyntaxError('Generated orb is missing panel HTML or icon SVG')
  return { manifest: validateOrbManifest(manifest), panelHtml: panel, iconSvg: icon }
}
