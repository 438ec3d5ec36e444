/** Makes agents from repositories on GitHub: one from a whole repository, or some of those that it holds. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AgentSpec } from '../../../window-bridge/agent-specs.ts'
import type {
  GitHubImportResult,
  GitHubImportStatus,
  GitHubTeamImportStatus,
  SkillConflict,
  TeamImportRequest,
  TeamImportResult,
} from '../../../window-bridge/github-imports.ts'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AgentManager } from '../../agents/manager/agent-manager.ts'
import type { GuardedSkillWrites } from '../../agents/runtime/skills/guarded-skill-writes.ts'
import type { AgentPlacement } from '../../organisation/agent-placement.ts'
import { plainFailure } from '../../plain-failure.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { AgentSpecImportOptions, AgentSpecs } from '../agent-specs/agent-specs.ts'
import { GitHubFetchError, withRepository } from './fetch-repository.ts'
import { describeUnknownAddress, type GitHubRepoRef, parseGitHubUrl } from './github-address.ts'
import { readOptionalManifest, walkForSkills, walkForSops } from './repository-scan.ts'
import { synthesizeExportedConfig } from './synthesize-spec.ts'
import { findAgents } from './team/find-agents.ts'
import { manifestOfFoundAgent, specOfFoundAgent } from './team/found-agent-spec.ts'
import { RepoTree } from './team/repo-tree.ts'
import { withRef } from './team/team-discovery.ts'
import { createDepartmentResolver, createNamePicker } from './team/team-places.ts'

/**
 * The Pick types narrow three of the services to the single method that is used here, so a
 * stand-alone object with that method is enough to build the class.
 */
type Dependencies = {
  agentSpecs: AgentSpecs
  agentManager: Pick<AgentManager, 'listAgentsLite'>
  placement: Pick<AgentPlacement, 'listSectionsOf'>
  guardedSkillWrites: Pick<GuardedSkillWrites, 'guardedWrite'>
  /**
   * Handed on to withRepository, which needs it for the download and for removing the folder
   * afterwards.
   */
  programs: LocalPrograms
  /** Of the account that is signed in. */
  locateAgentsFolder: () => string
}

/**
 * The same object goes from importAgentFromGitHub on to #importFolder, which takes all but the
 * token from it; the token serves the download alone.
 */
type ImportOptions = {
  /**
   * With null the download goes without a token, and the messages for a missing repository or a
   * used-up rate limit then advise adding one.
   */
  token: string | null
  orgId: string | undefined
  /** Whom the user wants, when the repository is known to hold an agent. It may have more by now, or none. */
  wantedAgent?: string | undefined
  /** For skills that an agent has improved itself, by their names. */
  confirmationTokens?: Record<string, string> | undefined
  /**
   * A full run reports parsing, fetching, extracting, discovering, discovered, importing and done,
   * in this order. An error can take the place of what would follow, for example directly after
   * parsing when the address is no repository's.
   */
  onStatus: (status: GitHubImportStatus) => void
}

/**
 * What a refused import has to show besides its error. The spread in #refuse copies the fields but
 * not the two arrays, so every refusal shares them and nobody may push to them; #importFolder
 * makes a warnings array of its own.
 */
const NOTHING = { missingConnectors: [], skillCount: 0, sopCount: 0, warnings: [] }

/**
 * Both imports take the same way: parse the address, let withRepository download it, and do all
 * reading inside its callback, because the folder is removed as soon as the callback has settled.
 * Failures of the download or the import are turned into a status and a result instead of being
 * thrown to the caller. The class keeps no state between two imports; what one run needs is passed
 * along as arguments.
 */
export class GitHubImports {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- one agent

  async importAgentFromGitHub(url: string, options: ImportOptions): Promise<GitHubImportResult> {
    const { token, onStatus } = options
    // Has to come before the download. Called inside the callback, it would remember the account
    // of that later moment and find no change.
    const assertSameAccount = this.#rememberAccount()
    onStatus({ state: 'parsing', url })
    // For example, github.com/someone/tools/tree/dev gives owner "someone", repo "tools" and ref
    // "dev"; without the tree part the ref is "HEAD".
    const repository = parseGitHubUrl(url)
    if (!repository) return this.#refuse(describeUnknownAddress(url), 'validation', onStatus)
    try {
      onStatus({ state: 'fetching', ...repository })
      const access = { token, name: 'tarvio-agent-import', programs: this.#dependencies.programs }
      // The await matters: with a bare return, a rejected download would pass by the catch below
      // and reach the caller as an exception.
      return await withRepository(repository, access, (folder) => {
        // Checked after the download and before anything is made. The error that it throws ends in
        // the catch below with the code "unknown", and withRepository still removes the folder.
        assertSameAccount()
        return this.#importFolder(folder, repository, url, options)
      })
    } catch (error) {
      // Only a GitHubFetchError brings its own code, such as "not-found" for status 404.
      // Everything else that is thrown, also while the folder is being imported, becomes
      // "unknown".
      return this.#refuse(
        plainFailure(errorMessage(error)),
        error instanceof GitHubFetchError ? error.code : 'unknown',
        onStatus,
      )
    }
  }

  /**
   * Works in three steps: find out what the folder holds, make the agent from it, then write the
   * skills to that agent. Expected failures are returned; what is thrown is left to the catch in
   * importAgentFromGitHub.
   */
  async #importFolder(
    folder: string,
    repository: GitHubRepoRef,
    url: string,
    { orgId, wantedAgent, confirmationTokens = {}, onStatus }: ImportOptions,
  ): Promise<GitHubImportResult> {
    // The files are in the folder already when this runs, so this step has no work of its own and
    // the next status follows at once.
    onStatus({ state: 'extracting' })
    onStatus({ state: 'discovering' })
    // Neither search needs the other's result, so they run side by side; if one of them fails, the
    // import ends before an agent is made.
    const [skills, sops] = await Promise.all([walkForSkills(folder), walkForSops(folder)])
    onStatus({
      state: 'discovered',
      skillNames: skills.map(({ name }) => name),
      sopNames: sops.map(({ name }) => name),
    })
    // Missing skills are no failure. The array stays open for more: #writeSkills adds to it later.
    const warnings = skills.length === 0 ? ['No SKILL.md files found — agent will run with its systemPrompt only.'] : []
    // A manifest wins, and wantedAgent is then not looked at. Only without one is the whole tree
    // read to find an agent.
    const manifest = readOptionalManifest(folder) ?? (await readAgent(folder, wantedAgent))
    // Refuses only when the user wanted a certain agent and there is neither a manifest, nor a
    // matching agent, nor a skill. With at least one skill the import goes on and makes an agent
    // from what is there.
    if (wantedAgent !== undefined && !manifest && skills.length === 0) {
      return this.#refuse(`The repository no longer has "${wantedAgent}".`, 'not-found', onStatus)
    }
    const spec = synthesizeExportedConfig({ repo: repository, skills, sops, manifest })
    onStatus({ state: 'importing', agentName: spec.name })

    const { agentSpecs } = this.#dependencies
    // Skills are written with care for what the agent may have improved.
    const result = await agentSpecs.importAgentSpec(
      { ...spec, skillFiles: [] },
      { allowMissingConnectors: true, sourceUrl: url, orgId, isFromStranger: true, wholeSpec: spec },
    )
    // Holds the same warnings array, not a copy, so warnings that #writeSkills adds afterwards
    // still appear in the last status and in the result.
    const counts = { skillCount: skills.length, sopCount: sops.length, warnings }
    // No agent was made, so no skill is written. #refuse doesn't fit here, because it would
    // replace the counts and the details in the result with empty ones.
    if (!result.ok) {
      onStatus({ state: 'error', message: result.error, code: 'validation' })
      return { ...result, ...counts }
    }
    const { agentId, agentName } = result
    // Comes after the import because writing needs the agent's id. A conflict or a failed skill
    // doesn't undo the agent: the status is still "done", and the result asks for confirmation of
    // the skills concerned.
    const conflicts = await this.#writeSkills(agentId, spec, confirmationTokens, warnings)
    onStatus({ state: 'done', agentId, agentName, ...counts })
    return { ...result, ...counts, ...(conflicts.length > 0 && { needsConfirmation: true, conflicts }) }
  }

  /**
   * Writes one skill after another and goes on when one is turned down. Conflicts are returned,
   * other failures go into the caller's warnings array.
   */
  async #writeSkills(agentId: string, spec: AgentSpec, tokens: Record<string, string>, warnings: string[]) {
    const conflicts: SkillConflict[] = []
    for (const { name, content } of spec.skillFiles ?? []) {
      // Skill names come from the repository. A plain lookup for a skill named "constructor" would
      // find the function that every object inherits, while hasOwn leaves it without a token.
      const confirmationToken = Object.hasOwn(tokens, name) ? tokens[name] : undefined
      const written = await this.#dependencies.guardedSkillWrites.guardedWrite({
        agentId,
        name,
        content,
        source: 'github-reimport',
        confirmationToken,
      })
      if (written.ok) continue
      if (written.needsConfirmation) {
        // The token of the answer is passed on with the conflict, under the skill's name; a later
        // import can hand it back in confirmationTokens under that same name.
        const { evolvedAt, existingVersion, confirmationToken: token } = written
        conflicts.push({ skillName: name, evolvedAt, existingVersion, confirmationToken: token })
      } else warnings.push(`Bundled skill "${name}" failed to write: ${written.error || 'unknown'}`)
    }
    return conflicts
  }

  /** A download may take a minute. What one user has asked for, perhaps out of a private repository, is nothing for the next. */
  #rememberAccount(): () => void {
    // The path of the agents folder stands for the account. Each check compares it with the path
    // at the start, so what counts is who is signed in at that moment, not whether there was a
    // change in between.
    const { locateAgentsFolder } = this.#dependencies
    const folder = locateAgentsFolder()
    return () => {
      if (locateAgentsFolder() !== folder) throw new Error('The account has changed meanwhile.')
    }
  }

  /**
   * Tells the same message to the status and to the result, so that the two can't differ. The code
   * goes to the status alone.
   */
  #refuse(message: string, code: GitHubFetchError['code'], onStatus: ImportOptions['onStatus']): GitHubImportResult {
    onStatus({ state: 'error', message, code })
    return { ok: false, error: message, ...NOTHING }
  }

  // ---- some of a team

  async importAgentTeamFromGitHub(
    { url, ref, selectedAgentIds, destination }: TeamImportRequest,
    {
      token,
      orgId,
      onStatus,
    }: { token: string | null; orgId: string | undefined; onStatus: (status: GitHubTeamImportStatus) => void },
  ): Promise<TeamImportResult> {
    // Filled step by step inside the callback and in #importMember. It is returned after an error
    // too, so agents that were made before it are still reported.
    const result: TeamImportResult = { imported: [], failed: [] }
    const repository = withRef(parseGitHubUrl(url), ref)
    if (!repository) {
      onStatus({ phase: 'error', message: describeUnknownAddress(url) })
      return result
    }
    const { agentManager, agentSpecs, placement, programs } = this.#dependencies
    const assertSameAccount = this.#rememberAccount()
    onStatus({ phase: 'discovering' })
    try {
      await withRepository(repository, { token, name: 'tarvio-team-import', programs }, async (folder) => {
        const tree = await RepoTree.read(folder)
        const { agents } = findAgents(tree)
        // Ends the callback without a "done" status. The message is a fixed word rather than a
        // sentence, like the errors for unknown ids below.
        if (agents.length === 0) return onStatus({ phase: 'error', message: 'no-agents-discovered' })
        const known = new Map(agents.map((agent) => [agent.id, agent]))
        // Keeps the user's order and drops unknown ids, which the next loop reports as failed.
        // With a, x and b chosen and x unknown, a and b are imported. An id that is listed twice
        // is also imported twice.
        const selected = selectedAgentIds.flatMap((id) => known.get(id) ?? [])
        for (const id of selectedAgentIds.filter((id) => !known.has(id))) {
          result.failed.push({ discoveredId: id, name: id, error: 'agent-not-found' })
        }
        // The sections are given as a function, so they are read when the resolver asks for them
        // and not here. Without an organisation those of the default one count.
        const resolveDepartment = createDepartmentResolver(destination, () =>
          placement.listSectionsOf(orgId ?? DEFAULT_ORG_ID),
        )
        // The adapter is picked once and used for every agent of this import. If that fails, none
        // is made, and the outer catch reports it.
        const options = { orgId, adapter: await agentSpecs.pickAdapter() }
        // The list is read once, before the first import, so it doesn't contain the agents that
        // the loop below makes.
        const pickName = createNamePicker(agentManager.listAgentsLite().map(({ name }) => name))
        for (const [index, agent] of selected.entries()) {
          // Counts from 1, and only the agents that were found: of three chosen ids with one
          // unknown, the first status says 1 of 2.
          onStatus({ phase: 'importing', agentName: agent.name, index: index + 1, total: selected.length })
          await nextTurn() // the app goes on between two agents, of which there may be hundreds
          try {
            // Repeated for each agent, since the account can change between two of them. The throw
            // is caught within the loop, so the remaining agents are each listed as failed and
            // nothing is made for the wrong account.
            assertSameAccount()
            const spec = specOfFoundAgent(agent, tree, repository)
            const department = resolveDepartment(agent)
            // Department and name stand after the spread so that they replace those of the spec;
            // in the other order the picked name would be lost.
            await this.#importMember(agent, { ...spec, department, name: pickName(spec.name) }, options, result)
          } catch (error) {
            // One agent's failure ends here, and the loop goes on with the next.
            result.failed.push({ discoveredId: agent.id, name: agent.name, error: plainFailure(errorMessage(error)) })
          }
        }
        // Sent even when some or all agents failed, so the listener has to look into the result.
        // The folder still exists at this point; it is removed when the callback returns.
        onStatus({ phase: 'done', result })
      })
    } catch (error) {
      // Reached by a failed download or by an error outside the loop's own try. Unlike the import
      // of one agent, only the message is passed on, without the code.
      onStatus({ phase: 'error', message: plainFailure(errorMessage(error)) })
    }
    return result
  }

  /**
   * Returns nothing: it pushes into the two arrays of the caller's result. What importAgentSpec
   * throws is left to the loop, which records it as a failure.
   */
  async #importMember(
    { id: discoveredId, name }: { id: string; name: string },
    spec: AgentSpec,
    options: Pick<AgentSpecImportOptions, 'orgId' | 'adapter'>,
    { imported, failed }: TeamImportResult,
  ) {
    // The spec goes in whole, including any skill files, whereas #importFolder takes them out and
    // writes them through guardedWrite.
    const made = await this.#dependencies.agentSpecs.importAgentSpec(spec, {
      ...options,
      allowMissingConnectors: true,
      isFromStranger: true,
    })
    if (!made.ok) failed.push({ discoveredId, name, error: made.error || 'import-failed' })
    else imported.push({ discoveredId, agentId: made.agentId, name: made.agentName, department: made.department })
  }
}

/** Where a repository has no manifest but one agent, that is the one which the user means. */
async function readAgent(folder: string, name: string | undefined): Promise<Record<string, unknown> | null> {
  const tree = await RepoTree.read(folder)
  const { agents } = findAgents(tree)
  // A single agent is taken whatever it is called, even when another name was wanted, for it may
  // have been renamed. Among several the name has to match exactly; without a match the answer is
  // null, and the caller goes on without a manifest.
  const agent = agents.length === 1 ? agents[0] : agents.find((found) => found.name === name)
  return agent ? manifestOfFoundAgent(agent, tree) : null
}
