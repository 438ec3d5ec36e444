/** A repository that the user names by its address. `ref` is "HEAD" for its default branch. */
export type GitHubRepoRef = { owner: string; repo: string; ref: string }

const SSH_ADDRESS = /^git@github\.com:([^/]+)\/([^/]+?)$/i
const WEB_ADDRESS = /^(?:https?:\/\/)?(?:www\.)?github\.com\/([^/]+)\/([^/]+)(?:\/(.*))?$/i
const OWNER = /^[a-z\d](?:[a-z\d-]{0,37}[a-z\d])?$/i
const REPOSITORY = /^[\w.-]{1,100}$/
const REF = /^[\w./-]{1,200}$/

/** null for anything but the address of a repository. */
export function parseGitHubUrl(text: string): GitHubRepoRef | null {
  const address = text.trim()
  const [, owner = '', name = '', path = ''] =
    SSH_ADDRESS.exec(address) ?? WEB_ADDRESS.exec(address.replace(/\/$/, '')) ?? []
  const repo = name.replace(/\.git$/i, '')
  const ref = /^tree\/([^/]+)/.exec(path)?.[1] ?? 'HEAD'
  const isRef = ref === 'HEAD' || (REF.test(ref) && !ref.includes('..'))
  return OWNER.test(owner) && REPOSITORY.test(repo) && !/^\.+$/.test(repo) && isRef ? { owner, repo, ref } : null
}

export function describeUnknownAddress(url: string): string {
  return `Not a recognizable GitHub URL: ${url}`
}
