/** Where in a repository no agent is looked for. */
const DENIED_PATH_SEGMENTS = new Set([
  'examples',
  'example',
  'demo',
  'demos',
  'strategy',
  'strategies',
  'playbooks',
  'runbooks',
  'integrations',
  'integration',
  'conversions',
  'docs',
  'doc',
  'documentation',
  'wiki',
  'scripts',
  'script',
  'tools',
  'tooling',
  '.scripts',
  '.github',
  '.git',
  '.vscode',
  '.idea',
  'node_modules',
  'dist',
  'build',
  'out',
  '.next',
  '.nuxt',
  'test',
  'tests',
  '__tests__',
  'spec',
  'specs',
  'fixtures',
  'i18n',
  'locales',
  'lang',
])
const NON_AGENT_DOC_NAMES = new Set([
  'readme',
  'contributing',
  'license',
  'licence',
  'security',
  'code_of_conduct',
  'changelog',
  'changes',
  'authors',
  'maintainers',
  'notice',
  'claude',
  'gemini',
  'agents',
])

export function isDeniedPath(path: string): boolean {
  return path.split('/').some((segment) => DENIED_PATH_SEGMENTS.has(segment.toLowerCase()))
}

export function isNonAgentDocument(path: string): boolean {
  return NON_AGENT_DOC_NAMES.has(path.split('/').at(-1)!.split('.')[0]!.toLowerCase())
}

/** The file at the end may be the markdown file or the manifest of an agent. */
export function toAgentId(path: string): string {
  return path
    .replace(/\.md$/i, '')
    .toLowerCase()
    .replace(/[^a-z0-9/]+/g, '-')
    .replace(/^-|-$/g, '')
}

/** Empty for a file at the top. */
export function topFolderOf(path: string): string {
  return path.includes('/') ? path.split('/')[0]! : ''
}
