/** How an import from GitHub goes on, a line for each step. */
import type { GitHubImportStatus } from '../../../window-bridge/github-imports.ts'
import { counted } from '../../org/counted.ts'

type StatusOf<State extends GitHubImportStatus['state']> = Extract<GitHubImportStatus, { state: State }>
/**
 * Each state has a function that takes its own status type, so a state added to the union will not
 * compile until it has a line here.
 */
type Lines = { [State in GitHubImportStatus['state']]: (status: StatusOf<State>) => string }

const LINES: Lines = {
  parsing: ({ url }) => `Parsing URL: ${url}`,
  // HEAD names no particular branch, so it is left out: ada/x rather than ada/x @ HEAD.
  fetching: ({ owner, repo, ref }) => `Fetching tarball from ${owner}/${repo}${ref === 'HEAD' ? '' : ` @ ${ref}`}…`,
  extracting: () => 'Extracting repo contents…',
  discovering: () => 'Scanning for SKILL.md and SOP files…',
  discovered: ({ skillNames, sopNames }) => `Found ${listed(skillNames, 'skill')}; ${listed(sopNames, 'SOP')}.`,
  importing: ({ agentName }) => `Importing agent "${agentName}" into your org chart…`,
  done: ({ agentName, skillCount, sopCount, warnings }) =>
    `Done — "${agentName}" imported with ${counted(skillCount, 'skill')} and ${counted(sopCount, 'SOP')}.${
      warnings.length > 0 ? ` ⚠ ${warnings.join('; ')}` : ''
    }`,
  error: ({ message, code }) => `${message} (${code})`,
}

export function describeStage(status: GitHubImportStatus): string {
  // The lookup gives a union of functions, which TypeScript will not call with the whole union of
  // statuses. The cast holds because the key comes from the status itself.
  const line = LINES[status.state] as (status: GitHubImportStatus) => string
  return line(status)
}

function listed(names: string[], noun: string): string {
  // For the noun skill, the names a and b give "2 skills (a, b)", and an empty list gives "0
  // skills".
  return `${counted(names.length, noun)}${names.length > 0 ? ` (${names.join(', ')})` : ''}`
}
