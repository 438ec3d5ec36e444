/** The assistants from which memories can be taken over. */
export const IMPORT_SOURCES = [
  {
    id: 'chatgpt',
    label: 'ChatGPT',
    hint: 'Open Memory in ChatGPT settings, or paste the extraction prompt below into a new chat.',
    exportUrl: 'https://chatgpt.com/#settings/Personalization',
  },
  {
    id: 'claude',
    label: 'Claude',
    hint: 'Open Memory in Claude settings, or paste the extraction prompt below into a Claude chat.',
    exportUrl: 'https://claude.ai/settings/profile',
  },
  {
    id: 'gemini',
    label: 'Gemini',
    hint: 'Open Saved Info in Gemini, or paste the extraction prompt below into a Gemini chat.',
    exportUrl: 'https://gemini.google.com/saved-info',
  },
] as const

/** The import reads what this asks for. */
export const MEMORY_EXTRACTION_PROMPT = `Please output all your stored memories about me as a structured list. For each memory, include the category and content. Format as:

CATEGORY: [category name]
CONTENT: [the memory]

Include everything — preferences, facts about me, my work, my communication style, tools I use, etc.`
