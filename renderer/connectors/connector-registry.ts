/** The services that Tarvio connects by itself, in the order in which the pages list them. */
export const CONNECTOR_REGISTRY: readonly { id: string; name: string }[] = [
  { id: 'gmail', name: 'Gmail' },
  { id: 'calendar', name: 'Calendar' },
  { id: 'drive', name: 'Drive' },
  { id: 'classroom', name: 'Classroom' },
  { id: 'gdocs', name: 'Google Docs' },
  { id: 'gsheets', name: 'Google Sheets' },
  { id: 'gslides', name: 'Google Slides' },
  { id: 'slack', name: 'Slack' },
  { id: 'notion', name: 'Notion' },
  { id: 'github', name: 'GitHub' },
  { id: 'linear', name: 'Linear' },
  { id: 'figma', name: 'Figma' },
]
